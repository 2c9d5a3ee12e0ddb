export type DrawCallback = (context: CanvasRenderingContext2D, width: number, height: number) => void;

/** Milliseconds between two looks of a field: nobody reads more numbers in a second. */
const pause = 100;

/** There is one pointer, so there is one drag. */
let present: DragLayer | undefined;

/**
 * Lies over the page while a number is dragged, and keeps the drag's cursor. What follows the drag is painted here, and changes
 * itself only when the drag ends: the page takes longer to lay out and paint a panel than to draw the scene's next frame.
 */
export class DragLayer {
	// A cursor by a class for the whole page would have every element looked at.
	private readonly _element = document.createElement("div");
	private readonly _contexts = new Map<HTMLElement, CanvasRenderingContext2D>();
	/** What elements have come to look like since they were painted last. */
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

	/** Covers what the element's border encloses, round as all fields are. */
	private _cover(element: HTMLElement, classes: string): CanvasRenderingContext2D {
		const canvas = document.createElement("canvas");
		canvas.className = `pointer-events-none fixed will-change-transform ${classes}`;
		const { left, top, right, bottom } = element.getBoundingClientRect();
		this._element.append(canvas);
		// Texts are sharp on whole pixels only.
		const scale = window.devicePixelRatio;
		const x = Math.round((left + element.clientLeft) * scale);
		const y = Math.round((top + element.clientTop) * scale);
		canvas.width = Math.round((right - element.clientLeft) * scale) - x;
		canvas.height = Math.round((bottom - element.clientTop) * scale) - y;
		canvas.style.cssText = `left: ${x / scale}px; top: ${y / scale}px; width: ${canvas.width / scale}px`;
		// So it is drawn in software: the page would wait for the GPU to make room.
		const context = canvas.getContext("2d", { willReadFrequently: true })!; // the first that is asked for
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

/** Shows this in place of an element until the drag ends. False if nothing is dragged: the element has to change itself. */
export function showDragged(element: HTMLElement, classes: string, paint: DrawCallback): boolean {
	present?.show(element, classes, paint);
	return present !== undefined;
}
