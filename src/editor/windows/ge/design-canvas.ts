import { Button, Container, type Control, Text } from "korvale-gui";
import { isDomTextInputFocused } from "../../../tools/dom.ts";
import { type DragGesture, followDrag } from "../../timeline/drag.ts";
import { getBoundingRectangle, type Rectangle } from "./control-layout.ts";
import type { Design } from "./design.ts";
import { type Handle, isBackground, pick, startMove, startResizing, startSelecting } from "./drags.ts";
import { maxZoom, minZoom, paintDesign, toView, type ViewTransform } from "./paint.ts";
import { findButton } from "./tree-edits.ts";

/** The canvas that shows the menu, and the elements on top of it. */
export interface DesignCanvasElements {
	canvas: HTMLCanvasElement;
	/** The background, below the canvas: painting it in each step of a drag would take as long as the controls. */
	sheet: HTMLElement;
	/** The frame around the selection, with its eight handles. */
	handles: HTMLElement;
	/** The rectangle of a drag that selects. */
	rectangle: HTMLElement;
}

const margin = 24;

const limit = (zoom: number) => Math.min(maxZoom, Math.max(minZoom, zoom));

/** Shows the menu at any size and position, and lets the user edit it there. Nothing of this is saved in the menu. */
export class DesignCanvas {
	view: ViewTransform = { zoom: 1, left: 0, top: 0 };
	/** Told when the zoom has changed. */
	onZoom = () => {};
	/** The menu is fitted to the view, even when that is resized, until the user zooms or pans. */
	private _isFitted = true;
	private _elements: DesignCanvasElements | null = null;
	private _pointed: Control | null = null;
	private _frame = 0;
	private _imageVersions = -1;

	constructor(private readonly _design: Design) {}

	/** Returns a function to end it. */
	mount(elements: DesignCanvasElements): () => void {
		this._elements = elements;
		const { canvas } = elements;
		const repaint = this._design.onRepaint.add(() => this.paintSoon());
		const change = this._design.onChanged.add(() => this.paintSoon());
		const size = new ResizeObserver(() => this._fill());
		size.observe(canvas.parentElement!, { box: "device-pixel-content-box" }); // it was mounted in one; it may move to another screen
		const scroll = (event: WheelEvent) => this._scroll(event);
		canvas.addEventListener("wheel", scroll, { passive: false });
		return () => {
			size.disconnect();
			canvas.removeEventListener("wheel", scroll);
			this._design.onRepaint.remove(repaint);
			this._design.onChanged.remove(change);
			cancelAnimationFrame(this._frame);
			this._elements = null;
		};
	}

	// ── Zoom ──

	private get _room(): { width: number; height: number } {
		const { clientWidth: width = 0, clientHeight: height = 0 } = this._elements?.canvas.parentElement ?? {};
		return { width, height };
	}

	/** One canvas pixel for each pixel of the screen, whatever the page's scale. */
	private _fill(): void {
		const canvas = this._elements!.canvas; // observed while mounted
		const { width, height } = this._room;
		canvas.width = Math.round(width * devicePixelRatio);
		canvas.height = Math.round(height * devicePixelRatio);
		// At once, since a canvas is empty after a change of size.
		this.paint();
	}

	fit(): void {
		this._isFitted = true;
		this.paintSoon();
	}

	/** The whole menu in the middle. */
	private _center(): void {
		const { width, height } = this._room;
		const size = this._design.gui.designSize;
		const zoom = limit(Math.min((width - 2 * margin) / size.width, (height - 2 * margin) / size.height));
		const isZoomed = zoom !== this.view.zoom;
		this.view = { zoom, left: (width - size.width * zoom) / 2, top: (height - size.height * zoom) / 2 };
		if (isZoomed) {
			this.onZoom();
		}
	}

	/** This point of the view stays in place; by default the centre. */
	zoomTo(wanted: number, x = this._room.width / 2, y = this._room.height / 2): void {
		const { view } = this;
		const zoom = limit(wanted);
		const scale = zoom / view.zoom;
		this.view = { zoom, left: x - (x - view.left) * scale, top: y - (y - view.top) * scale };
		this._isFitted = false;
		this.paintSoon();
		this.onZoom();
	}

	zoomBy(factor: number): void {
		this.zoomTo(this.view.zoom * factor);
	}

	showActualSize(): void {
		this.zoomTo(1);
	}

	private _scroll(event: WheelEvent): void {
		event.preventDefault();
		if (event.ctrlKey || event.metaKey) {
			this.zoomTo(this.view.zoom * Math.exp(-event.deltaY / 400), event.offsetX, event.offsetY);
		} else {
			const isSideways = event.shiftKey && event.deltaX === 0;
			this._moveBy(isSideways ? -event.deltaY : -event.deltaX, isSideways ? 0 : -event.deltaY);
		}
	}

	private _moveBy(right: number, down: number): void {
		this._isFitted = false;
		this.view.left += right;
		this.view.top += down;
		this.paintSoon();
	}

	// ── Painting ──

	paintSoon(): void {
		this._frame ||= requestAnimationFrame(() => this.paint());
	}

	paint(): void {
		cancelAnimationFrame(this._frame);
		this._frame = 0;
		const context = this._elements?.canvas.getContext("2d");
		if (context) {
			if (this._isFitted) {
				this._center();
			}
			putAt(this._elements!.sheet, toView({ left: 0, top: 0, ...this._design.gui.designSize }, this.view));
			paintDesign(context, this._design, this.view, this._pointed);
			this._placeHandles();
			void this._awaitImages();
		}
	}

	private async _awaitImages(): Promise<void> {
		const images = this._design.listImages();
		await Promise.all(images.map((image) => image.whenLoaded()));
		const versions = images.reduce((sum, { version }) => sum + version, 0);
		if (versions !== this._imageVersions) {
			this._imageVersions = versions;
			this._design.refresh();
		}
	}

	private _placeHandles(): void {
		const { movable } = this._design;
		const { handles } = this._elements!; // while it paints
		handles.hidden = movable.length === 0;
		if (movable.length > 0) {
			const { left, top, width, height } = toView(getBoundingRectangle(movable.map(({ box }) => box)), this.view);
			// Small controls have fewer handles, farther apart, so that the control itself can still be grabbed.
			const isSmall = Math.min(width, height) < 32;
			const gap = isSmall ? 6 : 0;
			putAt(handles, { left: left - gap, top: top - gap, width: width + 2 * gap, height: height + 2 * gap });
			handles.toggleAttribute("data-small", isSmall);
		}
	}

	// ── Pointer ──

	toMenu(event: { offsetX: number; offsetY: number }): { x: number; y: number } {
		const { left, top, zoom } = this.view;
		return { x: (event.offsetX - left) / zoom, y: (event.offsetY - top) / zoom };
	}

	hover(event: PointerEvent): void {
		const pointed = event.buttons === 0 ? pick(this._design, this.toMenu(event), event.ctrlKey || event.metaKey) : null;
		if (pointed !== this._pointed) {
			this._pointed = pointed;
			this.paintSoon();
		}
	}

	/** Selects inside a button, and there the text, wherever that is. */
	selectInside(event: MouseEvent): void {
		const found = pick(this._design, this.toMenu(event), true);
		if (found) {
			const text = found instanceof Button && found.children.find((child) => child instanceof Text);
			this._design.select([text || found]);
		}
	}

	leave(): void {
		this._pointed = null;
		this.paintSoon();
	}

	pointerDown(event: PointerEvent): void {
		if (event.button === 1) {
			const { left, top } = this.view;
			const move = (right: number, down: number) => this._moveBy(left + right - this.view.left, top + down - this.view.top);
			followDrag(event, { move, finish() {}, cancel: () => move(0, 0) }, { isImmediate: true, cursor: "grabbing" });
			return;
		}
		const { _design: design } = this;
		const point = this.toMenu(event);
		const isDeep = event.ctrlKey || event.metaKey;
		// Whoever has just written the text of a button means the button by the next press.
		const [button] = design.selected.length === 1 && !isDeep && isDomTextInputFocused() ? [findButton(design.selected[0]!)] : [];
		if (button) {
			design.select([button]);
		}
		const found = pick(design, point, isDeep);
		const isAdding = event.shiftKey;
		const isHeld = design.movable.some((control) => [...control.walk()].includes(found!));
		if (event.button === 2) {
			if (found && !isHeld) {
				design.select([found]);
			}
			return;
		}
		const choose = () => {
			if (found && isAdding) {
				design.toggle(found);
			} else if (!isAdding) {
				design.select(found ? [found] : []);
			}
		};
		// A drag that starts on a container with other controls selects among them. Once the container is selected, it is moved
		// itself.
		const isHolder = found instanceof Container && !(found instanceof Button) && found.children.length > 0;
		const isGround = found === null || isHolder || isBackground(found);
		if (isGround && !isHeld) {
			const container = isHolder ? found : (found?.parent ?? design.root);
			const show = (rectangle: Rectangle | null) => this._showRectangle(rectangle);
			this._follow(event, startSelecting(design, point, container, show), choose);
			return;
		}
		if (!isHeld) {
			choose();
		}
		this._follow(event, startMove(design, point), isHeld ? choose : undefined, "move");
	}

	startResize(event: PointerEvent, handle: Handle): void {
		this._follow(event, startResizing(this._design, handle), undefined, getComputedStyle(event.target as Element).cursor);
	}

	/** `click`: what to do if the pointer hasn't moved. */
	private _follow(event: PointerEvent, gesture: DragGesture, click?: () => void, cursor = "default"): void {
		const { zoom } = this.view;
		this._pointed = null;
		followDrag(
			event,
			{
				move: (right, down) => gesture.move(right / zoom, down / zoom),
				finish: (hasMoved) => (hasMoved ? gesture.finish(true) : click?.()),
				cancel: () => gesture.cancel(),
			},
			{ cursor },
		);
	}

	private _showRectangle(rectangle: Rectangle | null): void {
		const element = this._elements?.rectangle;
		if (element) {
			element.hidden = rectangle === null;
			if (rectangle) {
				putAt(element, toView(rectangle, this.view));
			}
		}
	}
}

function putAt({ style }: HTMLElement, { left, top, width, height }: Rectangle): void {
	Object.assign(style, { transform: `translate(${left}px, ${top}px)`, width: `${width}px`, height: `${height}px` });
}
