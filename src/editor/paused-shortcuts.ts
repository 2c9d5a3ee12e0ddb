import { isPressedForGame } from "./game-keys.ts";

/** The user holds down a pointer button: to drag a gizmo, a number or a row. */
let isPressing = false;

for (const type of ["pointerdown", "pointermove", "pointerup", "pointercancel"] as const) {
	// Moves are checked, too, since the release of a button may happen outside the window.
	window.addEventListener(type, (event) => (isPressing = type !== "pointercancel" && event.buttons !== 0), true);
}

let middleReleasedAt = Number.NEGATIVE_INFINITY;
window.addEventListener("pointerup", ({ button }) => button === 1 && (middleReleasedAt = performance.now()), true);

/** On Linux, the browser pastes when the middle button is released, which here ends a pan. */
export const isPasteOfButton = ({ type }: Event): boolean => type === "paste" && performance.now() - middleReleasedAt < 100;

/** Dialogs and menus disable pointer events on the page behind them. */
const isLayerOpen = () => document.body.style.pointerEvents === "none";

/**
 * Whether keys that edit the scene are disabled. An undo during a drag would remove what the user is dragging, and the drag would
 * then record an undo step based on a state that no longer exists.
 */
export const areShortcutsPaused = (): boolean => isPressing || isLayerOpen() || isPressedForGame();
