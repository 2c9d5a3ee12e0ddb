import { RenderTarget, type WebGPURenderer } from "three/webgpu";
import { FullScreenPass, inputTexture } from "../effects/fullScreenPass.ts";

/** Milliseconds for which the main thread may block until a frame is finished. */
const waitTimeout = 40;
/** After so many quick ones in a row frames go straight to the canvas again: they show a frame or two earlier then. */
const minQuickFrames = 3;

/** How long frames take. */
class Pace {
	isSlow = false;
	private quickFrames = 0;

	judge(start: number): void {
		const isQuick = performance.now() - start < waitTimeout;
		this.quickFrames = isQuick ? this.quickFrames + 1 : 0;
		this.isSlow = this.isSlow ? this.quickFrames < minQuickFrames : !isQuick;
	}
}

/** It is being drawn, while the page goes on. */
interface PendingFrame {
	readonly target: RenderTarget;
	readonly start: number;
	/** Copies it to its canvas. Null until it is done. */
	show: (() => void) | null;
}

/**
 * With software rendering, drawing to a canvas blocks the main thread until the frame is finished: for half a second in a
 * large scene. So frames are drawn offscreen, and copied to their canvas when they are done. Until then no other one is
 * begun: the page would wait for that one too.
 */
export class OffscreenFrames {
	private readonly renderer: WebGPURenderer;
	/** For the renderer's own canvas, and for all others. */
	private readonly own: RenderTarget;
	private readonly other: RenderTarget;
	private target: RenderTarget;
	private pending: PendingFrame | null = null;
	/** In this frame one was copied to its canvas. */
	private hasShown = false;
	/** Of whole frames, and of those that are redrawn in a part only. */
	private readonly paces = { whole: new Pace(), part: new Pace() };
	/** Of the last frame. */
	private pace = this.paces.whole;
	/** When the main thread began to block for a frame. */
	private blockedSince: number | null = null;
	private readonly input = inputTexture();
	private readonly copy = new FullScreenPass("copy", () => this.input);

	constructor(renderer: WebGPURenderer) {
		this.renderer = renderer;
		const { samples } = renderer;
		this.own = this.target = new RenderTarget(1, 1, { samples });
		this.other = new RenderTarget(1, 1, { samples });
	}

	/** Tells whether a pending frame has come to its canvas. */
	beginFrame(): boolean {
		if (this.blockedSince !== null) {
			// The page only goes on when the frame is finished.
			this.pace.judge(this.blockedSince);
			this.blockedSince = null;
		}
		const { pending } = this;
		this.hasShown = pending?.show != null;
		if (pending?.show) {
			pending.show();
			this.pending = null;
			this.pace.judge(pending.start);
		}
		return this.hasShown;
	}

	/** Rendering has to wait for another frame. */
	get areBusy(): boolean {
		return this.pending !== null || this.hasShown;
	}

	/** The page must not wait for frames like the last one. */
	get areSlow(): boolean {
		return this.pace.isSlow;
	}

	/** The renderer's own canvas still has this size. */
	hasSize(width: number, height: number): boolean {
		return this.own.width === width && this.own.height === height;
	}

	/** The target for the next frame. */
	open(isForOther: boolean, width: number, height: number, isPart = false): RenderTarget {
		this.pace = isPart ? this.paces.part : this.paces.whole;
		this.target = isForOther ? this.other : this.own;
		this.target.setSize(width, height);
		return this.target;
	}

	/** Copies what has been drawn to its canvas when it is done. None: to the renderer's own. */
	bringLater(canvas: CanvasRenderingContext2D | null, onShown: () => void): void {
		const { target } = this;
		const frame: PendingFrame = { target, start: performance.now(), show: null };
		this.pending = frame;
		const { width, height } = target;
		// Reading back one pixel is enough to notice when the frame is complete.
		const size = canvas ? ([width, height] as const) : ([1, 1] as const);
		this.renderer.readRenderTargetPixelsAsync(target, 0, 0, ...size).then(
			(pixels) => {
				frame.show = () => {
					if (canvas) {
						put(pixels as Uint8Array<ArrayBuffer>, width, height, canvas);
					} else {
						this.drawToCanvas(target);
					}
					onShown();
				};
			},
			() => {
				frame.show = () => {}; // the GPU was reset
			},
		);
	}

	/** Copies what has been drawn to the renderer's canvas. The page waits for it. */
	show(): void {
		if (this.pending?.target === this.target) {
			this.pending = null; // it is out of date
		}
		this.drawToCanvas(this.target);
		this.blockedSince = performance.now();
	}

	private drawToCanvas(target: RenderTarget): void {
		const { renderer } = this;
		const { autoClear } = renderer;
		this.input.value = target.texture;
		renderer.setViewport(0, 0, target.width, target.height);
		renderer.setScissorTest(false);
		renderer.autoClear = false;
		this.copy.render(renderer);
		renderer.autoClear = autoClear;
	}

	dispose(): void {
		this.own.dispose();
		this.other.dispose();
		this.copy.dispose();
	}
}

function put(pixels: Uint8Array<ArrayBuffer>, width: number, height: number, canvas: CanvasRenderingContext2D): void {
	const paper = new OffscreenCanvas(width, height);
	paper.getContext("2d")!.putImageData(new ImageData(new Uint8ClampedArray(pixels.buffer), width, height), 0, 0);
	const { width: fullWidth, height: fullHeight } = canvas.canvas;
	// Its rows begin at the bottom.
	canvas.setTransform(1, 0, 0, -1, 0, fullHeight);
	canvas.globalCompositeOperation = "copy";
	canvas.drawImage(paper, 0, 0, fullWidth, fullHeight);
	canvas.resetTransform();
}
