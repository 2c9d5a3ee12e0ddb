import { DepthTexture, FloatType, HalfFloatType, RenderTarget, type Texture, type WebGPURenderer } from "three/webgpu";
import type { RenderView } from "../frame/renderView.ts";
import { GBuffer } from "../gbuffer/gbuffer.ts";
import type { FullScreenPass } from "./fullScreenPass.ts";
import { makeTarget, type RenderTargetPool } from "./renderTargetPool.ts";

const maxIdleFrames = 60;
const usualHeight = 1080;
/** The number that every GPU supports. */
const maxSamples = 4;

function makeSceneTarget(width: number, height: number, samples = 0): RenderTarget {
	const target = new RenderTarget(width, height, { type: HalfFloatType, samples });
	target.depthTexture = new DepthTexture(width, height, FloatType);
	return target;
}

/** Runs the effects for one camera's frames of one size, and keeps what they accumulate from frame to frame. */
export class EffectComposer {
	/** Frames since the last change of anything visible. */
	still = 0;
	/** Represents everything that was visible last. */
	digest = 0;
	/** The number of the last frame. */
	lastDrawn = 0;
	/** The last effect is drawing, and may end with `show`. */
	mayShow = false;
	isShown = false;
	/** What the scene was drawn into: sRGB values without an upper bound, and depth. */
	target: RenderTarget;
	private current: RenderTarget | null = null;
	private readonly kept = new Map<string, { target: RenderTarget; idleFrames: number }>();

	constructor(
		private readonly renderer: WebGPURenderer,
		private readonly targets: RenderTargetPool,
		public view: RenderView,
		/** Of the part of the frame that the camera fills. */
		readonly width: number,
		readonly height: number,
	) {
		this.target = makeSceneTarget(width, height);
	}

	/** The frame's pixels in one of those that effects count: in 4K, they look as in a view of the largest usual height. */
	get pixelSize(): number {
		return Math.max(1, this.height / usualHeight);
	}

	/**
	 * Whether effects need a G-buffer. Otherwise the scene may be drawn with multisampling, which smooths edges.
	 */
	requireGBuffer(isWanted: boolean, wantedSamples: number): void {
		const samples = isWanted || !(wantedSamples > 1) ? 0 : Math.min(maxSamples, Math.floor(wantedSamples));
		if (isWanted !== this.target instanceof GBuffer || samples !== this.target.samples) {
			this.disposeTarget();
			const { width, height } = this;
			this.target = isWanted ? new GBuffer(width, height) : makeSceneTarget(width, height, samples);
		}
	}

	/** For effects that require it. */
	get gbuffer(): GBuffer {
		return this.target as GBuffer; // see `requireGBuffer`
	}

	/** The colours are still as the scene was drawn: sRGB. */
	get isDrawn(): boolean {
		return this.current === null;
	}

	/** The frame so far: linear colours, unless `isDrawn`. */
	get color(): Texture {
		return (this.current ?? this.target).texture;
	}

	get depth(): Texture {
		return this.target.depthTexture!; // made with it
	}

	/** Draws a pass that gives the next colour. It may read the present one. */
	apply(pass: FullScreenPass): void {
		this.showColor(this.render(pass, this.lend()));
	}

	/** Draws the last pass of the last effect: it writes sRGB values, straight into the frame's target. */
	show(pass: FullScreenPass): void {
		pass.render(this.renderer);
		this.isShown = true;
	}

	/** Takes a lent target, or one that is kept, as the new colour. */
	showColor(target: RenderTarget): void {
		if (this.current) {
			this.targets.giveBack(this.current);
		}
		this.current = target;
	}

	render(pass: FullScreenPass, target: RenderTarget): RenderTarget {
		pass.renderInto(target, this.renderer);
		return target;
	}

	/** A target to draw into, until the frame is done or it is given back. `scale` 0.5 has half the width and height. */
	lend(scale = 1): RenderTarget {
		return this.targets.lend(Math.max(1, Math.round(this.width * scale)), Math.max(1, Math.round(this.height * scale)));
	}

	giveBack(target: RenderTarget): void {
		this.targets.giveBack(target);
	}

	/** A target that keeps its content for this view. `isNew` the first time: nothing is in it yet. */
	keep(name: string, scale = 1): { target: RenderTarget; isNew: boolean } {
		const entry = this.kept.get(name);
		const known = entry?.target;
		const [width, height] = [Math.max(1, Math.round(this.width * scale)), Math.max(1, Math.round(this.height * scale))];
		if (entry && known?.width === width && known.height === height) {
			entry.idleFrames = 0;
			return { target: known, isNew: false };
		}
		known?.dispose();
		const target = makeTarget(width, height);
		this.kept.set(name, { target, idleFrames: 0 });
		return { target, isNew: true };
	}

	/** Frees what wasn't used for this many frames, since its effect is disabled. */
	private forget(maxIdleFrames: number): void {
		for (const [name, entry] of this.kept) {
			if (++entry.idleFrames > maxIdleFrames) {
				entry.target.dispose();
				this.kept.delete(name);
			}
		}
	}

	end(): void {
		this.forget(maxIdleFrames);
		this.current = null;
		this.mayShow = this.isShown = false;
	}

	/** From now on, velocities are relative to the frame that was just drawn. */
	remember(): void {
		if (this.target instanceof GBuffer) {
			this.target.history.end();
		}
	}

	private disposeTarget(): void {
		this.target.depthTexture?.dispose();
		this.target.dispose();
	}

	dispose(): void {
		this.disposeTarget();
		this.forget(0);
	}
}
