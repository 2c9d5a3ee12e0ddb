import { type RefObject, useEffect, useRef } from "react";
import { isDomTextInputFocused } from "../tools/dom.ts";
import { arePressed } from "../tools/keys.ts";
import { findCommand } from "./commands.ts";
import { areKeysResting } from "./resting-keys.ts";

const removalKeys = ["Delete", "Backspace"];

/** The scene would lose what is selected in it. */
export const takesFromScene = (event: KeyboardEvent): boolean =>
	removalKeys.includes(event.key) || arePressed(findCommand("cut") ?? {}, event);

/** The owner of an element that had the keys and is just being drawn anew. */
let formerOwner: object | null = null;

/**
 * A click into an element takes the keys that remove things: who presses them there doesn't mean what is selected in the scene, and
 * would lose it. `remove` takes away what is selected in the element itself. With an `owner`, the element keeps the keys when its
 * panel is built anew, as after each undo.
 */
export function useOwnRemoval(remove?: () => unknown, owner: object | null = null): RefObject<HTMLDivElement | null> {
	const root = useRef<HTMLDivElement>(null);
	const latest = useRef(remove);
	latest.current = remove;
	useEffect(() => {
		const listening = new AbortController();
		const options = { signal: listening.signal, capture: true };
		let hasKeys = owner !== null && owner === formerOwner;
		const press = ({ target }: Event) => {
			const isInside = root.current?.contains(target as Node) ?? false;
			// Menus and dialogs of the element stand elsewhere on the page, and leave the keys where they are.
			if (isInside || !(target as Element).closest("[role=menu], [role=dialog], [role=alertdialog], [data-radix-popper-content-wrapper]")) {
				hasKeys = isInside;
			}
		};
		window.addEventListener("pointerdown", press, options);
		window.addEventListener(
			"keydown",
			(event) => {
				if (!hasKeys || isDomTextInputFocused() || !takesFromScene(event)) {
					return;
				}
				event.stopPropagation();
				event.preventDefault(); // the browser would tell the scene tree of a cut
				if (removalKeys.includes(event.key) && !areKeysResting()) {
					latest.current?.();
				}
			},
			options,
		);
		return () => {
			listening.abort();
			if (hasKeys) {
				formerOwner = owner;
				queueMicrotask(() => {
					formerOwner = null;
				});
			}
		};
	}, [owner]);
	return root;
}
