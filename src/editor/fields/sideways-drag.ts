import { DragLayer } from "./drag-layer.ts";

export interface SidewaysGesture {
	start(): void;
	move(pixels: number): void;
	finish(): void;
	cancel(): void;
	/** The press was released where it was made. */
	click(): void;
}

/** A hand that only wants to click still moves a little. */
const clickTolerance = 3;

let finishCurrent = () => {};

/** Whoever drags lets go, as far as the page knows. */
export const finishSidewaysDrag = (): void => finishCurrent();

/**
 * Follows the pointer from a press to its release, over the whole window and, locked, beyond its edges.
 * Escape takes everything back. Where the platform refuses the lock, the drag ends at the window's edge.
 */
export function followSidewaysDrag(element: HTMLElement, press: { clientX: number }, gesture: SidewaysGesture): void {
	const listening = new AbortController();
	const { signal } = listening;
	/** Where the pointer would be, had it no bounds, and how far the gesture has followed it. */
	let pointerX = press.clientX;
	let followed = pointerX;
	let isDragging = false;
	let isLocked = false;

	let layer: DragLayer | undefined;

	const end = (close: () => void) => {
		listening.abort();
		finishCurrent = () => {};
		layer?.remove();
		if (isLocked) {
			document.exitPointerLock();
		}
		close();
	};

	const start = async () => {
		isDragging = true;
		finishCurrent = () => end(gesture.finish);
		layer = new DragLayer();
		gesture.start();
		try {
			await element.requestPointerLock();
			isLocked = true;
			if (signal.aborted) {
				document.exitPointerLock();
			}
		} catch {
			// The drag goes on within the window.
		}
	};

	const listen = <K extends keyof DocumentEventMap>(name: K, listener: (event: DocumentEventMap[K]) => void) =>
		document.addEventListener(name, listener, { signal, capture: true });

	// The rest of the page needn't look at each move of a drag.
	listen("mousemove", (event) => event.stopPropagation());
	listen("pointermove", (event) => {
		event.stopPropagation();
		const { movementX } = event;
		pointerX += movementX;
		// Windows without a screen put a locked pointer back into their corner after each move, and tell of that too.
		const isPutBack = isLocked && Math.abs(pointerX) < 1;
		if (movementX === 0 || isPutBack) {
			return;
		}
		if (!isDragging && Math.abs(pointerX - followed) >= clickTolerance) {
			void start();
		}
		if (isDragging) {
			gesture.move(pointerX - followed);
			followed = pointerX;
		}
	});
	listen("pointerup", () => end(isDragging ? gesture.finish : gesture.click));
	const cancel = () => end(() => isDragging && gesture.cancel());
	listen("pointercancel", cancel);
	listen("keydown", (event) => {
		if (event.key === "Escape") {
			event.preventDefault();
			event.stopPropagation();
			cancel();
		}
	});
	// While the pointer is locked, the browser keeps the Escape key for itself and only ends the lock.
	listen("pointerlockchange", () => {
		if (isLocked && document.pointerLockElement !== element) {
			isLocked = false;
			// A panel that is built anew during the drag takes the element away; the drag goes on.
			if (element.isConnected) {
				end(document.hasFocus() ? gesture.cancel : gesture.finish);
			}
		}
	});
}
