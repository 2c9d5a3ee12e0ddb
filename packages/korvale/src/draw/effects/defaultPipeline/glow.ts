import { type RenderTarget, Vector4 } from "three/webgpu";
import type { DefaultRenderingPipeline } from "../../../postProcesses/index.ts";
import { tsl } from "../../shaderWords.ts";
import { brightness } from "../../surface/surfaceColor.ts";
import { Blur } from "../blur.ts";
import type { EffectView } from "../effectView.ts";
import { inputPicture, Pass, place } from "../pass.ts";

/** Kernels count pixels of a picture of this height, so that a screenshot glows as the view does. */
const heightOfKernels = 512;

/** Light that spreads beyond the outline of what it comes from: of all that is bright, or of what glows by itself. */
export class Glow {
	private readonly blur = new Blur();
	private readonly input = inputPicture();
	private readonly glow = inputPicture();
	/** Threshold, strength. */
	private readonly numbers = new Vector4();
	private readonly values = tsl.uniform(this.numbers, "vec4");
	private readonly bright = new Pass("bright", () => {
		const color = this.input.sample(place).toVar();
		const light = tsl.dot(color.rgb, brightness);
		const share = light.sub(this.values.x).div(tsl.max(light, 0.0001)).clamp(0, 1);
		return tsl.vec4(color.rgb.mul(share), 1);
	});
	/** The scene's alpha tells in its part above 1 how much of a colour is a light of its own. */
	private readonly glowing = new Pass("glowing", () => {
		const color = this.input.sample(place).toVar();
		return tsl.vec4(tsl.sRGBTransferEOTF(color.rgb).mul(color.a.sub(1).clamp(0, 1)), 1);
	});
	private readonly join = new Pass("joinGlow", () => {
		const color = this.input.sample(place);
		return tsl.vec4(color.rgb.add(this.glow.sample(place).rgb.mul(this.values.y)).max(0), color.a);
	});

	drawBloom({ bloomThreshold, bloomWeight, bloomScale, bloomKernel }: DefaultRenderingPipeline, view: EffectView): void {
		const scale = Math.min(1, Math.max(bloomScale, 1 / 32));
		this.numbers.set(bloomThreshold, bloomWeight, 0, 0);
		this.input.value = view.color;
		// The kernel counts pixels of the scaled picture: at half the size it reaches as far as it says.
		this.add(view, view.render(this.bright, view.lend(scale)), scale, bloomKernel * (0.5 / scale));
	}

	drawGlowLayer({ intensity, blurKernelSize }: { intensity: number; blurKernelSize: number }, view: EffectView): void {
		this.numbers.set(0, intensity, 0, 0);
		this.input.value = view.target.texture;
		this.add(view, view.render(this.glowing, view.lend(0.5)), 0.5, blurKernelSize);
	}

	private add(view: EffectView, source: RenderTarget, scale: number, kernel: number) {
		const blurred = this.blur.draw(view, source, scale, (kernel / 6) * (view.height / heightOfKernels));
		this.input.value = view.color;
		this.glow.value = blurred.texture;
		view.paint(this.join);
		view.giveBack(blurred);
	}

	dispose(): void {
		this.blur.dispose();
		for (const pass of [this.bright, this.glowing, this.join]) {
			pass.dispose();
		}
	}
}
