export interface TimelineGesture {
	/** How far the pointer is from its first move, in pixels. */
	move(right: number, down: number): void;
	/** `hasMoved`: the pointer went further than a click may. */
	finish(hasMoved: boolean): void;
	/** Everything is as it was before the press. */
	cancel(): void;
}

interface DragOptions {
	/** Follows the first pixel, too. */
	isImmediate?: boolean;
	cursor?: string;
}

/** Where the drag begins that is no mere click, in pixels of the display. */
const threshold = 5;

/**
 * Follows the pointer from a press on a timeline to its release, wherever that is. Escape takes everything back; so does the
 * system when it takes the pointer away.
 */
export function followDrag(press: PointerEvent, gesture: TimelineGesture, { isImmediate, cursor = "ew-resize" }: DragOptions = {}): void {
	const listening = new AbortController();
	const { signal } = listening;
	let start: { x: number; y: number } | undefined;
	let hasMoved = isImmediate ?? false;
	document.body.style.cursor = cursor;

	const end = (close: () => void) => {
		listening.abort();
		document.body.style.cursor = "auto";
		close();
	};
	const isOther = (event: PointerEvent) => event.pointerId !== press.pointerId;
	const listen = <K extends keyof WindowEventMap>(name: K, listener: (event: WindowEventMap[K]) => void) =>
		window.addEventListener(name, listener, { signal, capture: true });

	listen("pointermove", (event) => {
		if (isOther(event)) {
			return;
		}
		if (event.buttons === 0) {
			// Released where nobody told the page.
			end(() => gesture.finish(hasMoved));
			return;
		}
		start ??= { x: event.clientX, y: event.clientY };
		const [right, down] = [event.clientX - start.x, event.clientY - start.y];
		hasMoved ||= Math.hypot(right, down) > threshold * window.devicePixelRatio;
		if (hasMoved) {
			gesture.move(right, down);
		}
	});
	listen("pointerup", (event) => !isOther(event) && end(() => gesture.finish(hasMoved)));
	listen("pointercancel", (event) => !isOther(event) && end(gesture.cancel));
	listen("keydown", (event) => {
		if (event.key === "Escape") {
			event.preventDefault();
			event.stopPropagation();
			end(gesture.cancel);
		}
	});
}
