import { isDomTextInputFocused } from "../tools/dom.ts";
import { areKeysResting } from "../tools/resting-keys.ts";
import { isPressedForGame } from "./game-keys.ts";

/** The user holds down a pointer button: to drag a gizmo, a number or a row. */
let isPressing = false;

export const isPointerPressed = (): boolean => isPressing;

for (const type of ["pointerdown", "pointermove", "pointerup", "pointercancel"] as const) {
	// Moves are checked, too, since the release of a button may happen outside the window.
	globalThis.window?.addEventListener(type, (event) => (isPressing = type !== "pointercancel" && event.buttons !== 0), true);
}

/** The middle button was released, or a key is held down, and nothing was pressed since. */
let isPasteUnmeant = false;

for (const type of ["pointerdown", "pointerup", "keydown"] as const) {
	globalThis.window?.addEventListener(
		type,
		(event) => (isPasteUnmeant = type === "pointerup" ? (event as PointerEvent).button === 1 : (event as KeyboardEvent).repeat === true),
		true,
	);
}

/** Dialogs and menus disable pointer events on the page behind them. */
const isLayerOpen = () => document.body.style.pointerEvents === "none";

/**
 * Whether keys that edit the scene are disabled. An undo during a drag would remove what the user is dragging, and the drag would
 * then record an undo step based on a state that no longer exists.
 */
export const areShortcutsPaused = (): boolean => isPressing || isLayerOpen() || areKeysResting() || isPressedForGame();

/**
 * Whether a copy, cut or paste is meant for what is selected, and not for a text. On Linux, the browser pastes when the middle button
 * is released, which here ends a pan. And while Ctrl+V is held down a little too long, it pastes again and again.
 */
export const isForSelection = ({ type }: Event): boolean =>
	!isDomTextInputFocused() && !areShortcutsPaused() && !(type === "paste" && isPasteUnmeant);
