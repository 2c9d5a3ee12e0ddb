import { Vector2, type WebGPURenderer } from "three/webgpu";
import type { Engine } from "../../engine/index.ts";
import { CanvasView, type LayerRenderer } from "./canvasView.ts";
import { OffscreenFrames } from "./offscreenFrames.ts";

type AnyCanvas = HTMLCanvasElement | OffscreenCanvas;

const canvasSize = new Vector2();

/**
 * Where and when the frames of an engine's views are shown: on its own canvas, or as copies on others. What they show is
 * the business of `CanvasView`, one for each canvas.
 */
export class Canvases {
	/** Counts the frames that views have shown. */
	frameCount = 0;
	/** The last of them lacks nothing whose shaders or textures are still to come. */
	isWhole = false;
	/** The one that was drawn last and may still be pending. */
	private isNextWhole = false;
	/** Of the next frame, in pixels. */
	width = 1;
	height = 1;
	/** The view whose scenes are being rendered. */
	view: CanvasView | null = null;
	/** The present frame needs things that the GPU doesn't have yet. */
	isLarge = false;
	private views = new WeakMap<AnyCanvas, CanvasView>();
	private viewCanvas: AnyCanvas | null = null;
	/** The one that was drawn last: its frame is on the engine's own canvas. */
	private shown: CanvasView | null = null;
	/** The one whose complete frame is kept offscreen. */
	private kept: CanvasView | null = null;
	/** Null where all is drawn on the canvas itself. */
	private readonly offscreen: OffscreenFrames | null;
	private viewedFrame = -1;
	/** The views that the present frame has begun; at its start, those of the last one. */
	private viewCount = 0;
	/** The views whose frames were drawn offscreen lately, and the frame in which they let the other ones go first. */
	private readonly served = new Set<CanvasView>();
	private othersFrame = -1;
	/** A view of this frame has put off its drawing to the next one. */
	private hasDeferred = false;
	/** The canvas must show the present frame as soon as the page goes on. */
	private isHurried = false;

	constructor(
		private readonly engine: Engine,
		private readonly renderer: WebGPURenderer,
		private readonly layerRenderer: LayerRenderer,
		/**
		 * On WebGPU, three.js draws objects and full-screen passes to the canvas through different targets: what comes later
		 * covers the passes. So all is drawn offscreen and copied.
		 */
		private readonly isWebGPU: boolean,
	) {
		this.offscreen = isWebGPU || layerRenderer.isSlow ? new OffscreenFrames(renderer) : null;
	}

	setSize(width: number, height: number): void {
		this.width = width;
		this.height = height;
		this.view?.interrupt();
		if (!this.isOnOtherCanvas) {
			this.fitCanvas();
		}
	}

	/** The present view shows on another canvas than the engine's own. */
	private get isOnOtherCanvas(): boolean {
		return this.viewCanvas !== null && this.viewCanvas !== this.engine.ownCanvas;
	}

	/** A canvas that changes its size is empty. */
	private fitCanvas(): void {
		const { width, height } = this.renderer.getSize(canvasSize);
		if (width === this.width && height === this.height) {
			return;
		}
		this.renderer.setSize(this.width, this.height, false);
		this.shown = null;
		if (!this.isOnOtherCanvas) {
			this.isHurried = true;
			this.view?.invalidate();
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
			if (this.offscreen?.beginFrame()) {
				this.frameCount++;
				this.isWhole = this.isNextWhole;
				// Views in which things never stop moving would otherwise take all frames.
				this.othersFrame = this.served.size < this.viewCount ? this.viewedFrame + 1 : -1;
			} else if (!this.areBusy && this.viewedFrame > this.othersFrame) {
				this.served.clear();
			}
			this.hasDeferred = false;
			this.viewCount = 0;
		}
		this.viewCount++;
		// Other canvases keep their copy.
		this.isHurried = canvas === this.engine.ownCanvas && this.shown !== view;
		if (this.isHurried) {
			view.invalidate();
		}
		const isOthersTurn = this.viewedFrame === this.othersFrame && this.served.has(view);
		// Only the next frame shows whether it has changed meanwhile, or still lacks textures.
		this.hasDeferred ||= isOthersTurn;
		view.begin((isOthersTurn || this.areBusy) && !this.isHurried);
		this.isLarge = false;
		this.view = view;
		this.viewCanvas = canvas;
	}

	finishView(): void {
		if (this.view) {
			this.view.drawAll();
			this.fitCanvas();
			this.offscreen?.show();
			this.isHurried = true;
		}
	}

	endView(): void {
		const { view, viewCanvas } = this;
		const engineView = this.engine.activeView;
		const copy = viewCanvas === this.engine.ownCanvas ? null : (viewCanvas as HTMLCanvasElement).getContext("2d"); // only the engine's own may be off screen
		// A canvas that was given a size, even the same one, is empty and has forgotten this.
		if (copy && copy.globalCompositeOperation !== "copy" && !this.areBusy) {
			view?.invalidate();
		}
		const isNew = view?.end();
		if (isNew) {
			this.isNextWhole = this.layerRenderer.hasAll;
		}
		const tell = () => engineView?.onFrameShown?.();
		this.hasDeferred ||= view?.isDeferred === true || view?.isYielding === true;
		// WebGPU never blocks the page until a frame is finished.
		if (isNew && this.offscreen && !this.isWebGPU && (this.offscreen.areSlow || this.isLarge) && !this.isHurried) {
			this.offscreen.bringLater(copy, tell);
			this.served.add(view!); // it is new
		} else if (isNew) {
			this.fitCanvas();
			this.offscreen?.show();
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

	/** A frame is still pending, so no other one can be drawn now. */
	get areBusy(): boolean {
		return this.offscreen?.areBusy === true;
	}

	/** They don't show yet what was or should have been drawn. */
	get areBehind(): boolean {
		return this.hasDeferred || this.areBusy;
	}

	/** The present view's last frame is still there as a whole, so that a part of it can be redrawn. */
	get haveLastFrame(): boolean {
		const { kept, offscreen } = this;
		return kept !== null && kept === this.view && !this.isOnOtherCanvas && offscreen!.hasSize(this.width, this.height);
	}

	/** Lets `run` draw to the present frame's target. `isPart`: only a part of it is redrawn. */
	draw(isPart: boolean, run: () => void): void {
		const { renderer, offscreen } = this;
		const previous = renderer.getRenderTarget();
		const isSingle = !this.view && this.isWebGPU && previous === null;
		// WebGPU can't redraw parts. What fails in the middle isn't whole.
		const keeps = this.view !== null && offscreen !== null && !this.isWebGPU && !this.isOnOtherCanvas;
		if (keeps) {
			this.kept = null;
		}
		if (offscreen && (this.view || isSingle)) {
			renderer.setRenderTarget(offscreen.open(this.isOnOtherCanvas, this.width, this.height, isPart));
		} else {
			this.fitCanvas();
		}
		try {
			run();
		} finally {
			// Else all later frames would go to whatever target this one has failed in.
			renderer.setRenderTarget(previous);
		}
		if (keeps) {
			this.kept = this.view;
		}
		if (isSingle) {
			this.fitCanvas();
			offscreen?.show();
		}
		if (!this.view) {
			this.shown = null;
		}
	}

	/** All views are drawn anew. */
	forget(): void {
		this.views = new WeakMap();
	}

	dispose(): void {
		this.offscreen?.dispose();
	}
}
