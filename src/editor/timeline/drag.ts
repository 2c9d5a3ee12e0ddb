import { swallowClick, swallowClickOfRelease } from "../../ui/swallow-click.ts";

export interface DragGesture {
	/** The horizontal distance from the first move, in pixels. */
	move(right: number, down: number): void;
	/** `hasMoved`: the pointer went further than a click may. */
	finish(hasMoved: boolean): void;
	/** Reverts everything. */
	cancel(): void;
}

interface DragOptions {
	/** Even the first pixel starts the drag. */
	isImmediate?: boolean;
	/** For drags that also go up and down. Others ignore the vertical position. */
	cursor?: string;
}

/** What a hand that only wants to click may move, in pixels of the display. */
const clickTolerance = 5;

/** Keeps the cursor of a drag over the whole page. Set as a style of the page itself, it would make the browser restyle every element. */
function coverPage(cursor: string): HTMLElement {
	const layer = document.createElement("div");
	layer.className = "fixed inset-0 z-50";
	layer.style.cursor = cursor;
	document.body.append(layer);
	return layer;
}

/**
 * Follows the pointer from a press on a timeline to its release, wherever that happens. Escape reverts everything, and so does
 * the system when it cancels the pointer.
 */
export function followDrag(press: PointerEvent, gesture: DragGesture, { isImmediate, cursor }: DragOptions = {}): void {
	const listening = new AbortController();
	const { signal } = listening;
	let start: { x: number; y: number } | undefined;
	let hasMoved = false;
	const threshold = isImmediate ? 0 : clickTolerance * window.devicePixelRatio;
	let layer: HTMLElement | undefined;

	const end = (close: () => void) => {
		listening.abort();
		layer?.remove();
		if (hasMoved) {
			swallowClick();
		}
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
			// The button was released where the page didn't get the event.
			end(() => gesture.finish(hasMoved));
			return;
		}
		start ??= { x: event.clientX, y: event.clientY };
		const [right, down] = [event.clientX - start.x, event.clientY - start.y];
		hasMoved ||= Math.hypot(right, cursor ? down : 0) > threshold;
		if (hasMoved) {
			layer ??= coverPage(cursor ?? "ew-resize");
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
			swallowClickOfRelease();
		}
	});
}
