import { isPressedForGame } from "./game-keys.ts";

/** The user holds a button of the pointer down: drags a gizmo, a number, a row. */
let isPressing = false;

for (const type of ["pointerdown", "pointermove", "pointerup", "pointercancel"] as const) {
	// Moves tell as well: the release of a button can get lost outside the window.
	window.addEventListener(type, (event) => (isPressing = type !== "pointercancel" && event.buttons !== 0), true);
}

/** Dialogs and menus make the page behind them deaf to the pointer. */
const isLayerOpen = () => document.body.style.pointerEvents === "none";

/**
 * Keys that edit the scene do nothing now. An undo in the middle of a drag would take away what the user holds, and the
 * drag's own entry would then stand on a state that no longer was.
 */
export const areShortcutsPaused = (): boolean => isPressing || isLayerOpen() || isPressedForGame();
