import { type RefObject, useEffect, useRef } from "react";
import { isDomTextInputFocused } from "../tools/dom.ts";
import type { StepDirection, UndoRedoConfiguration } from "../tools/undoredo.ts";
import { areShortcutsPaused, isForSelection } from "./paused-shortcuts.ts";

/*
 * Which part of the window the keyboard commands apply to. By default that is the scene: Delete, cut, copy and paste affect what
 * is selected there. After a click, a drop or a Tab into a panel, tab or list with items of its own, they affect these until the
 * user goes elsewhere. The focus isn't enough to tell: a rebuilt panel gives it to a field, and a closed menu returns it.
 */

export interface KeyboardScope {
	/** Removes what is selected in the element itself. */
	remove?(): unknown;
	copy?(): unknown;
	cut?(): unknown;
	paste?(): unknown;
	selectAll?(): unknown;
	/** Whose items these are. If the element is rebuilt for the same owner, as after each undo, it keeps the keyboard. */
	owner?: object | null;
	/** Limits undo and redo to these steps; without it, all steps count. */
	isOwnStep?(step: UndoRedoConfiguration): boolean;
	/** Returns true if the user wants to undo or redo something here that isn't in the history. It tells them why nothing happens. */
	refuseStep?(direction: StepDirection): boolean;
}

const removalKeys = ["Delete", "Backspace"];

/** Menus and dialogs don't change the scope: the user continues there afterwards. */
const layers = "[role=menubar], [role=menu], [role=dialog], [role=alertdialog], .dialog-overlay, [data-radix-popper-content-wrapper]";

type GetRoot = () => Element | null;

/** Elements with items of their own, and where they are. */
const takers = new Map<() => KeyboardScope, GetRoot>();

/** Several if they are nested. */
const holders = new Set<() => KeyboardScope>();

/** Its selection is blue, and that of others grey: see theme.css. */
function markHolders(): void {
	for (const [getOwn, getRoot] of takers) {
		getRoot()?.setAttribute("data-keys", holders.has(getOwn) ? "here" : "elsewhere");
	}
	document.documentElement.toggleAttribute("data-keys-mean-scene", isSceneInScope());
}

/** The owner of an element that had the keyboard and is being rebuilt. */
let formerOwner: object | null = null;

export const isSceneInScope = (): boolean => holders.size === 0;

/** Gives the focus to the scene after the user has added or found something there, whichever panel had it before. */
export function giveKeyboardToScene(): void {
	if (holders.size > 0) {
		holders.clear();
		markHolders();
	}
}

const findPanel = (id: string) => document.querySelector(`[data-panel="${id}"]`);

export const isPanelInScope = (id: string): boolean => findPanel(id)?.getAttribute("data-keys") === "here";

/** For a panel that the user has brought to the front. It has the keys as after a click into it. */
export function giveKeyboardToPanel(id: string): void {
	giveKeyboardToScene();
	const panel = findPanel(id);
	for (const [getOwn, getRoot] of takers) {
		const root = getRoot();
		// What a panel consists of has its keys, too, but not a list in it.
		if (panel && (root === panel || root?.parentElement === panel)) {
			holders.add(getOwn);
		}
	}
	markHolders();
}

/** Whether undo and redo apply to this step now. */
export const isUndoInScope = (step: UndoRedoConfiguration): boolean => [...holders].every((getOwn) => getOwn().isOwnStep?.(step) ?? true);

export const isStepRefused = (direction: StepDirection): boolean => [...holders].some((getOwn) => getOwn().refuseStep?.(direction));

/** For the menu item. If the element has no items, the text of the page is selected. */
export function selectAll(): void {
	const own = [...holders].map((getOwn) => getOwn()).find(({ selectAll }) => selectAll);
	own ? own.selectAll!() : document.execCommand("selectAll");
}

/** Gives the keyboard to an element when the user goes there. Returns a function to end that. */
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
	for (const name of ["copy", "cut", "paste"] as const) {
		window.addEventListener(name, (event) => holders.has(getOwn) && isForSelection(event) && getOwn()[name]?.(), options);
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
