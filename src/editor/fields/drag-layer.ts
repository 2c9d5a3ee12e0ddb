export type DrawCallback = (context: CanvasRenderingContext2D, width: number, height: number) => void;

/** Milliseconds between two updates of a field: nobody can read more numbers in a second. */
const pause = 100;

/** There is one pointer, so there is one drag. */
let present: DragLayer | undefined;

/**
 * Covers the page while a number is dragged, and keeps the drag's cursor. Whatever changes during the drag is painted here, and
 * the real elements are only updated at its end: laying out and painting a panel takes longer than drawing the scene's next
 * frame.
 */
export class DragLayer {
	// A cursor set by a class on the whole page would make the browser restyle every element.
	private readonly _element = document.createElement("div");
	private readonly _contexts = new Map<HTMLElement, CanvasRenderingContext2D>();
	/** What has been painted in place of elements. */
	private readonly _waiting = new Map<HTMLElement, DrawCallback>();
	private readonly _timer = window.setInterval(() => this._paint(), pause);

	constructor() {
		this._element.className = "fixed inset-0 z-50 cursor-ew-resize";
		document.body.append(this._element);
		present = this;
	}

	show(element: HTMLElement, classes: string, paint: DrawCallback): void {
		if (!this._contexts.has(element)) {
			this._contexts.set(element, this._cover(element, classes));
		}
		this._waiting.set(element, paint);
	}

	private _paint() {
		for (const [element, paint] of this._waiting) {
			const context = this._contexts.get(element)!; // as long as the drag lasts
			const { a: scale } = context.getTransform();
			paint(context, context.canvas.width / scale, context.canvas.height / scale);
		}
		this._waiting.clear();
	}

	/** Covers the area inside the element's border, with the rounded corners that all fields have. */
	private _cover(element: HTMLElement, classes: string): CanvasRenderingContext2D {
		const canvas = document.createElement("canvas");
		canvas.className = `pointer-events-none fixed will-change-transform ${classes}`;
		const { left, top, right, bottom } = element.getBoundingClientRect();
		this._element.append(canvas);
		// Text is only sharp at whole pixels.
		const scale = window.devicePixelRatio;
		const x = Math.round((left + element.clientLeft) * scale);
		const y = Math.round((top + element.clientTop) * scale);
		canvas.width = Math.round((right - element.clientLeft) * scale) - x;
		canvas.height = Math.round((bottom - element.clientTop) * scale) - y;
		canvas.style.cssText = `left: ${x / scale}px; top: ${y / scale}px; width: ${canvas.width / scale}px`;
		// This option makes the browser draw in software: with the GPU, the page would wait for the scene.
		const context = canvas.getContext("2d", { willReadFrequently: true })!; // no other kind of context was requested
		const { fontWeight, fontSize, fontFamily } = getComputedStyle(element);
		context.font = `${fontWeight} ${fontSize} ${fontFamily}`;
		context.scale(scale, scale);
		context.beginPath();
		context.roundRect(0, 0, canvas.width / scale, canvas.height / scale, 4);
		context.clip();
		return context;
	}

	remove(): void {
		window.clearInterval(this._timer);
		this._element.remove();
		present = undefined;
	}
}

/** Paints this in place of an element until the drag ends. False if nothing is being dragged: the element must then update itself. */
export function showDragged(element: HTMLElement, classes: string, paint: DrawCallback): boolean {
	present?.show(element, classes, paint);
	return present !== undefined;
}
