import { isClick, type PointerMoment } from "korvale/click";
import { DragLayer } from "./drag-layer.ts";

export interface SidewaysGesture {
	start(): void;
	move(pixels: number): void;
	finish(): void;
	cancel(): void;
	/** The pointer was released before the drag began: a click. */
	click(): void;
}

let finishCurrent: (() => void) | null = null;

/** Ends the current drag, as if the pointer had been released. */
export const finishSidewaysDrag = (): void => finishCurrent?.();

/**
 * Follows the pointer from a press to its release, over the whole window and, with a pointer lock, beyond its edges. Escape
 * reverts everything. If the platform refuses the lock, the drag ends at the window's edge.
 */
export function followSidewaysDrag(element: HTMLElement, press: PointerMoment, gesture: SidewaysGesture): void {
	const listening = new AbortController();
	const { signal } = listening;
	/** Where the pointer would be if nothing stopped it, and up to where the drag has been handled. */
	let pointerX = press.clientX;
	let followed = pointerX;
	let isDragging = false;
	let isLocked = false;

	let layer: DragLayer | undefined;

	const end = (close: () => void) => {
		listening.abort();
		finishCurrent = null;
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
			// Without the lock, the drag continues within the window.
		}
	};

	const listen = <K extends keyof DocumentEventMap>(name: K, listener: (event: DocumentEventMap[K]) => void) =>
		document.addEventListener(name, listener, { signal, capture: true });

	// No other handler needs to run at each move of a drag.
	listen("mousemove", (event) => event.stopPropagation());
	listen("pointermove", (event) => {
		event.stopPropagation();
		const { movementX } = event;
		pointerX += movementX;
		// In headless browsers, a locked pointer jumps back into the corner after each move, and that is reported as a move, too.
		const isPutBack = isLocked && Math.abs(pointerX) < 1;
		if (movementX === 0 || isPutBack) {
			return;
		}
		if (!isDragging && !isClick(press, { clientX: pointerX, clientY: press.clientY, timeStamp: event.timeStamp })) {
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
			// If the panel is rebuilt during the drag, the element is gone, but the drag continues.
			if (element.isConnected) {
				end(document.hasFocus() ? gesture.cancel : gesture.finish);
			}
		}
	});
}
