import { type RefObject, useEffect, useRef } from "react";
import { isDomTextInputFocused } from "../tools/dom.ts";
import type { UndoRedoConfiguration } from "../tools/undoredo.ts";
import { areShortcutsPaused } from "./paused-shortcuts.ts";

/*
 * Who has the keyboard. It is the scene's: Delete, cut, copy and paste mean what is selected there. Who clicks into a panel, a tab
 * or a list with things of its own, drops something there or gets there by Tab doesn't mean the scene, until he goes elsewhere.
 * The focus says less: panels that are built anew give it to a field, and closed menus give it back.
 */

export interface KeyboardScope {
	/** Takes away what is selected in the element itself. */
	remove?(): unknown;
	copy?(): unknown;
	paste?(): unknown;
	selectAll?(): unknown;
	/** Whose things these are. The element keeps the keyboard when it is built anew for the same, as after each undo. */
	owner?: object | null;
	/** Undo and redo leave all other steps alone; without it, they go on as everywhere. */
	isOwnStep?(step: UndoRedoConfiguration): boolean;
}

const removalKeys = ["Delete", "Backspace"];

/** Menus and dialogs leave the keyboard where it is: one goes on there afterwards. */
const layers = "[role=menubar], [role=menu], [role=dialog], [role=alertdialog], .dialog-overlay, [data-radix-popper-content-wrapper]";

type GetRoot = () => Element | null;

/** Who could have the keyboard, and where they stand. */
const takers = new Map<() => KeyboardScope, GetRoot>();

/** Several when one stands within the other. */
const holders = new Set<() => KeyboardScope>();

/** What is selected there is blue, and grey elsewhere: see theme.css. */
function markHolders(): void {
	for (const [getOwn, getRoot] of takers) {
		getRoot()?.setAttribute("data-keys", holders.has(getOwn) ? "here" : "elsewhere");
	}
	document.documentElement.toggleAttribute("data-keys-mean-scene", isSceneInScope());
}

/** The owner of an element that had the keyboard and is just being drawn anew. */
let formerOwner: object | null = null;

export const isSceneInScope = (): boolean => holders.size === 0;

/** For what the user has just added or looked up in the scene, wherever he was before: his next key means that. */
export function giveKeyboardToScene(): void {
	if (holders.size > 0) {
		holders.clear();
		markHolders();
	}
}

/** Whether this step is one that the user means by his keys for undo and redo. */
export const isUndoInScope = (step: UndoRedoConfiguration): boolean => [...holders].every((getOwn) => getOwn().isOwnStep?.(step) ?? true);

/** For the menu's item. Without such things, the texts of the page are meant. */
export function selectAll(): void {
	const own = [...holders].map((getOwn) => getOwn()).find(({ selectAll }) => selectAll);
	own ? own.selectAll!() : document.execCommand("selectAll");
}

/** Lets an element take the keyboard. Returns a function to end that. */
function takeKeys(getRoot: GetRoot, getOwn: () => KeyboardScope): () => void {
	const listening = new AbortController();
	const options = { signal: listening.signal, capture: true };
	const { owner = null } = getOwn();
	if (owner !== null && owner === formerOwner) {
		holders.add(getOwn);
	}
	takers.set(getOwn, getRoot);
	markHolders();
	const moveFocus = ({ target }: Event) => {
		const { size } = holders;
		if (getRoot()?.contains(target as Node)) {
			holders.add(getOwn);
		} else if (!(target as Element).closest(layers)) {
			holders.delete(getOwn);
		}
		if (holders.size !== size) {
			markHolders();
		}
	};
	window.addEventListener("pointerdown", moveFocus, options);
	window.addEventListener("drop", moveFocus, options);
	// Its release already belongs to what it has led to.
	window.addEventListener("keyup", (event) => event.key === "Tab" && moveFocus(event), options);
	for (const name of ["copy", "paste"] as const) {
		window.addEventListener(
			name,
			() => holders.has(getOwn) && !isDomTextInputFocused() && !areShortcutsPaused() && getOwn()[name]?.(),
			options,
		);
	}
	window.addEventListener(
		"keydown",
		(event) => {
			if (holders.has(getOwn) && removalKeys.includes(event.key) && !isDomTextInputFocused()) {
				event.stopPropagation();
				if (!areShortcutsPaused()) {
					getOwn().remove?.();
				}
			}
		},
		options,
	);
	return () => {
		listening.abort();
		takers.delete(getOwn);
		const hadKeys = holders.delete(getOwn);
		markHolders();
		if (hadKeys) {
			formerOwner = owner;
			queueMicrotask(() => {
				formerOwner = null;
			});
		}
	};
}

export function useKeyboardScope(own: KeyboardScope = {}): RefObject<HTMLDivElement | null> {
	const root = useRef<HTMLDivElement>(null);
	const latest = useRef(own);
	latest.current = own;
	const { owner } = own;
	// biome-ignore lint/correctness/useExhaustiveDependencies: the things of another owner have another keyboard
	useEffect(
		() =>
			takeKeys(
				() => root.current,
				() => latest.current,
			),
		[owner],
	);
	return root;
}
