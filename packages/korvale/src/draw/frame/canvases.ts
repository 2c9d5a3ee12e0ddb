import { Vector2, type WebGPURenderer } from "three/webgpu";
import type { Engine } from "../../engine/index.ts";
import { CanvasView, type LayerRenderer } from "./canvasView.ts";
import { OffscreenFrames } from "./offscreenFrames.ts";

type AnyCanvas = HTMLCanvasElement | OffscreenCanvas;

const canvasSize = new Vector2();

/**
 * Where and when the pictures of an engine's views are seen: on its own canvas, or as copies on others. What they show is
 * the business of `ViewPictures`, one for each canvas.
 */
export class Canvases {
	/** Counts the pictures that views have shown. */
	frameCount = 0;
	/** The last of them lacks nothing whose shaders or textures are still to come. */
	isWhole = false;
	/** The one that was drawn last and may still be under way. */
	private isNextWhole = false;
	/** Of the next picture, in pixels. */
	width = 1;
	height = 1;
	/** The view whose scenes are being rendered. */
	view: CanvasView | null = null;
	/** The present picture needs things that the graphics card doesn't have yet. */
	isLarge = false;
	private views = new WeakMap<AnyCanvas, CanvasView>();
	private viewCanvas: AnyCanvas | null = null;
	/** The one that was drawn last: its picture is on the engine's own canvas. */
	private shown: CanvasView | null = null;
	/** The one whose whole picture is kept out of sight. */
	private kept: CanvasView | null = null;
	/** Null where all is drawn on the canvas itself. */
	private readonly unseen: OffscreenFrames | null;
	private viewedFrame = -1;
	/** The view whose picture came about out of sight last, and the frame in which it leaves the way to the others. */
	private last: CanvasView | null = null;
	private othersFrame = -1;
	/** A view of this frame has left its picture to the next one. */
	private hasPutOff = false;
	/** The canvas must show the present picture as soon as the page goes on. */
	private isHurried = false;

	constructor(
		private readonly engine: Engine,
		private readonly renderer: WebGPURenderer,
		private readonly layerRenderer: LayerRenderer,
		/**
		 * There the library draws things and full-screen passes on the canvas past each other: what comes later covers the
		 * passes. So all is drawn beside the canvas and copied.
		 */
		private readonly isWebGPU: boolean,
	) {
		this.unseen = isWebGPU || layerRenderer.isSlow ? new OffscreenFrames(renderer) : null;
	}

	setSize(width: number, height: number): void {
		this.width = width;
		this.height = height;
		this.view?.interrupt();
		if (!this.isSeenElsewhere) {
			this.fitCanvas();
		}
	}

	/** The present view shows on another canvas than the engine's own. */
	private get isSeenElsewhere(): boolean {
		return this.viewCanvas !== null && this.viewCanvas !== this.engine.getRenderingCanvas();
	}

	/** A canvas that changes its size is empty. */
	private fitCanvas(): void {
		const { width, height } = this.renderer.getSize(canvasSize);
		if (width === this.width && height === this.height) {
			return;
		}
		this.renderer.setSize(this.width, this.height, false);
		this.shown = null;
		if (!this.isSeenElsewhere) {
			this.isHurried = true;
			this.view?.spoil();
		}
	}

	beginView(canvas: AnyCanvas): void {
		let view = this.views.get(canvas);
		if (!view) {
			view = new CanvasView(this.layerRenderer);
			this.views.set(canvas, view);
		}
		if (this.viewedFrame !== this.engine.frameId) {
			this.viewedFrame = this.engine.frameId;
			if (this.unseen?.beginFrame()) {
				this.frameCount++;
				this.isWhole = this.isNextWhole;
				// One in which things never stand still would otherwise have all pictures.
				this.othersFrame = this.engine.views.length > 1 ? this.viewedFrame + 1 : -1;
			}
			this.hasPutOff = false;
		}
		// Other canvases keep their copy.
		this.isHurried = canvas === this.engine.getRenderingCanvas() && this.shown !== view;
		if (this.isHurried) {
			view.spoil();
		}
		const isOthersTurn = view === this.last && this.viewedFrame === this.othersFrame;
		view.begin((isOthersTurn || this.areBusy) && !this.isHurried);
		this.isLarge = false;
		this.view = view;
		this.viewCanvas = canvas;
	}

	finishView(): void {
		if (this.view) {
			this.view.drawAll();
			this.fitCanvas();
			this.unseen?.show();
			this.isHurried = true;
		}
	}

	endView(): void {
		const { view, viewCanvas } = this;
		const engineView = this.engine.activeView;
		const copy = viewCanvas === this.engine.getRenderingCanvas() ? null : (viewCanvas as HTMLCanvasElement).getContext("2d"); // only the engine's own may be off screen
		// A canvas that was given a size, even the same one, is empty and has forgotten this.
		if (copy && copy.globalCompositeOperation !== "copy" && !this.areBusy) {
			view?.spoil();
		}
		const isNew = view?.end();
		if (isNew) {
			this.isNextWhole = this.layerRenderer.hasAll;
		}
		const tell = () => engineView?.onFrameShown?.();
		this.hasPutOff ||= view?.isPutOff === true;
		// With WebGPU the page never waits for a picture.
		if (isNew && this.unseen && !this.isWebGPU && (this.unseen.areSlow || this.isLarge) && !this.isHurried) {
			this.unseen.bringLater(copy, tell);
			this.last = view;
		} else if (isNew) {
			this.fitCanvas();
			this.unseen?.show();
			this.frameCount++;
			this.isWhole = this.isNextWhole;
			this.shown = view;
			if (copy) {
				copy.globalCompositeOperation = "copy";
				copy.drawImage(this.renderer.domElement, 0, 0, copy.canvas.width, copy.canvas.height);
			}
			tell();
		}
		this.view = this.viewCanvas = null;
	}

	/** A picture is on its way to its canvas: nobody else can draw now. */
	get areBusy(): boolean {
		return this.unseen?.areBusy === true;
	}

	/** They don't show yet what was or should have been drawn. */
	get areBehind(): boolean {
		return this.hasPutOff || this.areBusy;
	}

	/** The present view's last picture is still there as a whole, so that a part of it can be drawn anew. */
	get haveLastFrame(): boolean {
		const { kept, unseen } = this;
		return kept !== null && kept === this.view && !this.isSeenElsewhere && unseen!.hasSize(this.width, this.height);
	}

	/** Lets `run` draw to where the present picture comes about. `isPart`: only a part of it is drawn anew. */
	draw(isPart: boolean, run: () => void): void {
		const { renderer, unseen } = this;
		const former = renderer.getRenderTarget();
		const isSingle = !this.view && this.isWebGPU && former === null;
		// WebGPU can't draw parts. What fails in the middle isn't whole.
		const keeps = this.view !== null && unseen !== null && !this.isWebGPU && !this.isSeenElsewhere;
		if (keeps) {
			this.kept = null;
		}
		if (unseen && (this.view || isSingle)) {
			renderer.setRenderTarget(unseen.open(this.isSeenElsewhere, this.width, this.height, isPart));
		} else {
			this.fitCanvas();
		}
		try {
			run();
		} finally {
			// Else all later pictures would land wherever this one has failed.
			renderer.setRenderTarget(former);
		}
		if (keeps) {
			this.kept = this.view;
		}
		if (isSingle) {
			this.fitCanvas();
			unseen?.show();
		}
		if (!this.view) {
			this.shown = null;
		}
	}

	/** All pictures are drawn anew. */
	forget(): void {
		this.views = new WeakMap();
	}

	dispose(): void {
		this.unseen?.dispose();
	}
}
