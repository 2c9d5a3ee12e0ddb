import { type RefObject, useEffect, useRef } from "react";
import { isDomTextInputFocused } from "../tools/dom.ts";
import { arePressed } from "../tools/keys.ts";
import { findCommand } from "./commands.ts";
import { areKeysResting } from "./resting-keys.ts";

const removalKeys = ["Delete", "Backspace"];

/** The scene would lose what is selected in it. */
export const takesFromScene = (event: KeyboardEvent): boolean =>
	removalKeys.includes(event.key) || arePressed(findCommand("cut") ?? {}, event);

/**
 * A click into an element takes the keys that remove things: who presses them there doesn't mean what is selected in the scene, and
 * would lose it. `remove` takes away what is selected in the element itself.
 */
export function useOwnRemoval(remove?: () => unknown): RefObject<HTMLDivElement | null> {
	const root = useRef<HTMLDivElement>(null);
	const latest = useRef(remove);
	latest.current = remove;
	useEffect(() => {
		const listening = new AbortController();
		const options = { signal: listening.signal, capture: true };
		let hasKeys = false;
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
				if (removalKeys.includes(event.key) && !areKeysResting()) {
					latest.current?.();
				}
			},
			options,
		);
		return () => listening.abort();
	}, []);
	return root;
}
