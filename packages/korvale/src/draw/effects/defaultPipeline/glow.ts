import type { RenderTarget } from "three/webgpu";
import type { DefaultRenderingPipeline } from "../../../postProcesses/index.ts";
import { drawToTarget } from "../../drawToTarget.ts";
import type { RenderView } from "../../frame/renderView.ts";
import type { MeshGroup } from "../../scene/meshGroup.ts";
import { MeshList } from "../../scene/meshList.ts";
import { OverrideMeshes } from "../../scene/overrideMeshes.ts";
import { brightness } from "../../surface/surfaceColor.ts";
import { tsl, type Value } from "../../tsl.ts";
import { Blur } from "../blur.ts";
import type { EffectComposer } from "../effectComposer.ts";
import { FullScreenPass, inputTexture, passUv } from "../fullScreenPass.ts";
import { srgbToLinear } from "../srgbToLinear.ts";
import { GlowMaterial } from "./glowMaterial.ts";

/** Kernels count pixels of a frame of this height, so that a screenshot glows as the view does. */
const heightOfKernels = 512;

interface GlowTexture {
	/** 0 while it is off. */
	strength: Value;
	/** Each has its own: one for both would upload its width twice for each frame. */
	blur: Blur;
	blurred: ReturnType<typeof inputTexture>;
}

const makeGlowTexture = (): GlowTexture => ({ strength: tsl.uniform(0, "float"), blur: new Blur(), blurred: inputTexture() });

const isSeeThrough = ({ isShown, isTransparent, parts }: MeshGroup) => isShown && isTransparent && parts.surface.variant.has("glowing");

/** Light that spreads beyond the outline of what it comes from: bloom, of all that is bright, and glow, of what is emissive. */
export class Glow {
	private readonly input = inputTexture();
	private readonly threshold = tsl.uniform(0, "float");
	private readonly glows = { bloom: makeGlowTexture(), layer: makeGlowTexture() };
	/** The frame's alpha has nothing of these. */
	private readonly seeThrough = new MeshList();
	private readonly overrides = new OverrideMeshes((surface) => new GlowMaterial(surface));
	private readonly lent: RenderTarget[] = [];
	private readonly bright = new FullScreenPass("bright", () => {
		const color = this.input.sample(passUv).toVar();
		const light = tsl.dot(color.rgb, brightness);
		const share = light.sub(this.threshold).div(tsl.max(light, 0.0001)).clamp(0, 1);
		return tsl.vec4(color.rgb.mul(share), 1);
	});
	/** The part of the scene's alpha above 1 tells how much of a colour is emissive. */
	private readonly glowing = new FullScreenPass("glowing", () => {
		const color = this.input.sample(passUv).toVar();
		return tsl.vec4(srgbToLinear(color.rgb).mul(color.a.sub(1).clamp(0, 1)), 1);
	});

	/** A pixel's light with all glows. */
	addGlows(light: Value, at: Value): Value {
		const color = tsl.vec4(light).toVar();
		for (const { strength, blurred } of Object.values(this.glows)) {
			tsl.If(strength.notEqual(0), () => {
				color.assign(tsl.vec4(color.rgb.add(blurred.sample(at).rgb.mul(strength)).max(0), color.a));
			});
		}
		return color;
	}

	/** Draws the glows that are on. Their targets are lent until `giveBack`. */
	draw(
		{ bloomEnabled, bloomThreshold, bloomWeight, bloomScale, bloomKernel, glowLayer }: DefaultRenderingPipeline,
		composer: EffectComposer,
	): void {
		const { bloom, layer } = this.glows;
		bloom.strength.value = bloomEnabled ? bloomWeight : 0;
		layer.strength.value = glowLayer && composer.view.context.meshes.groups.mayGlow ? glowLayer.intensity : 0;
		if (bloom.strength.value !== 0) {
			const scale = Math.min(1, Math.max(bloomScale, 1 / 32));
			this.threshold.value = bloomThreshold;
			this.input.value = composer.color;
			// Bloom's kernel is in pixels of the scaled frame. `blurOut` expects it in those of a frame at half the size.
			this.blurOut(bloom, composer, composer.render(this.bright, composer.lend(scale)), scale, bloomKernel * (0.5 / scale));
		}
		if (glowLayer && layer.strength.value !== 0) {
			this.input.value = composer.target.texture;
			const target = composer.render(this.glowing, composer.lend(0.5));
			this.addSeeThrough(composer.view, target);
			this.blurOut(layer, composer, target, 0.5, glowLayer.blurKernelSize);
		}
	}

	private addSeeThrough({ context, drawnCamera }: RenderView, target: RenderTarget): void {
		const { groups } = context.meshes;
		this.seeThrough.set([...groups.byKey.values()].filter(isSeeThrough).flatMap(({ members }) => members.map(({ copy }) => copy.mesh)));
		if (this.seeThrough.size > 0) {
			const { renderer } = context.shared;
			this.overrides.collect(groups, this.seeThrough, isSeeThrough);
			drawToTarget(renderer, target, () => renderer.render(this.overrides.drawn, drawnCamera), { keeps: true });
		}
	}

	private blurOut({ blur, blurred }: GlowTexture, composer: EffectComposer, source: RenderTarget, scale: number, kernel: number): void {
		const target = blur.draw(composer, source, scale, (kernel / 6) * (composer.height / heightOfKernels));
		blurred.value = target.texture;
		this.lent.push(target);
	}

	giveBack(composer: EffectComposer): void {
		for (const target of this.lent.splice(0)) {
			composer.giveBack(target);
		}
	}

	dispose(): void {
		for (const part of [this.bright, this.glowing, this.overrides, this.glows.bloom.blur, this.glows.layer.blur]) {
			part.dispose();
		}
	}
}
