/*
 * Draws the textures of a scene's layers as full-screen quads, with one instance of the step for
 * either background or foreground. `prepare` matches the quads to the layers that can be shown,
 * and must run before `isNeeded`, `describe` and `draw`, which rely on those quads. A quad is kept
 * while its layer is shown and takes new textures in place; it is replaced only when its shader no
 * longer fits. The order of drawing comes from the scene's list, not from the map of quads.
 */
import { type Texture as DrawnTexture, type NodeMaterial, QuadMesh, SRGBColorSpace } from "three/webgpu";
import type { Layer } from "../../layers/index.ts";
import { Constants } from "../../misc/constants.ts";
import type { Scene } from "../../scene/index.ts";
import { setClearColor } from "../frame/clearColor.ts";
import type { RenderStep, RenderView, SceneContext } from "../frame/renderView.ts";
import type { ViewSnapshot } from "../frame/viewSnapshot.ts";
import { drawWithGBuffer, PlainMaterial } from "../gbuffer/gbuffer.ts";
import type { SeenValues } from "../seenValues.ts";
import { setBlending } from "../surface/blending.ts";
import { asNode, tsl, type Value } from "../tsl.ts";

/** The layers of a scene that show something, in its background or foreground. */
export function getShownLayers({ layers }: Scene, isBackground: boolean): Layer[] {
	// A layer without a texture fails here too, since `undefined` counts as false.
	return layers.filter((layer) => layer.isEnabled && layer.isBackground === isBackground && layer.texture?.isReady());
}

/** A full-screen quad with a texture. Another texture takes its place without a new shader. */
class LayerQuad {
	private readonly texture: Value;
	private readonly quad: QuadMesh;

	constructor(
		texture: DrawnTexture,
		/** Its lowest row comes first. */
		private readonly isFlipped: boolean,
	) {
		const { x, y } = tsl.screenUV;
		// The flip is built into the shader: for a flipped texture, a height of 0.25 reads at
		// 0.75. This is why `show` refuses a texture with the other orientation.
		this.texture = tsl.texture(texture, isFlipped ? tsl.vec2(x, y.oneMinus()) : tsl.screenUV);
		const { texture: sample } = this;
		const material = new PlainMaterial();
		// The target holds sRGB values.
		const isLinear = texture.colorSpace === SRGBColorSpace;
		// Sampling an sRGB texture gives linear values, so these are encoded again; other textures
		// pass through as they are. Alpha is never encoded.
		material.fragmentNode = asNode(isLinear ? tsl.vec4(tsl.sRGBTransferOETF(sample.rgb), sample.a) : sample);
		setBlending(material, true, Constants.ALPHA_COMBINE);
		material.depthTest = false;
		material.depthWrite = false;
		this.quad = new QuadMesh(material);
	}

	/** False when this needs a quad of its own. */
	show(texture: DrawnTexture, isFlipped: boolean): boolean {
		// Colour space and flip are fixed in the shader, so both must match before the texture can
		// be swapped.
		const canShow = texture.colorSpace === this.shown.colorSpace && isFlipped === this.isFlipped;
		if (canShow) {
			this.texture.value = texture;
		}
		return canShow;
	}

	get shown(): DrawnTexture {
		return this.texture.value as DrawnTexture; // only textures are put there
	}

	render(renderer: SceneContext["shared"]["renderer"]): void {
		this.quad.render(renderer);
	}

	/**
	 * Frees the material only. The texture was handed in and isn't this quad's to dispose of.
	 */
	dispose(): void {
		(this.quad.material as NodeMaterial).dispose(); // made here
	}
}

/** Draws textures over the whole frame, or behind the scene. */
export class TextureLayers implements RenderStep {
	private readonly quads = new Map<Layer, LayerQuad>();

	constructor(
		private readonly context: SceneContext,
		private readonly isBackground: boolean,
	) {}

	prepare({ scene }: RenderView): void {
		// Quads left over after the last layer is removed still need one more pass, to be disposed
		// of below.
		if (scene.layers.length === 0 && this.quads.size === 0) {
			return;
		}
		const shown = new Set(getShownLayers(scene, this.isBackground));
		for (const [layer, quad] of this.quads) {
			if (!shown.has(layer)) {
				quad.dispose();
				this.quads.delete(layer);
			}
		}
		for (const layer of shown) {
			const texture = this.context.shared.textures.get(layer.texture!, false); // shown layers have one
			const isFlipped = layer.texture!.internalTexture?.isFlipped === true;
			const quad = this.quads.get(layer);
			// Without a quad, `show` yields `undefined`, so one is made; `false` means that the
			// old one must be replaced. If there is no texture yet, an existing quad keeps what it
			// shows.
			if (texture && !quad?.show(texture, isFlipped)) {
				quad?.dispose();
				this.quads.set(layer, new LayerQuad(texture, isFlipped));
			}
		}
	}

	isIdle({ scene }: RenderView, seen: SeenValues): boolean {
		seen.seeList(scene, "layers");
		// Even a disabled layer keeps this step from being idle, as it could be shown later.
		return scene.layers.length === 0 && this.quads.size === 0;
	}

	describe({ scene }: RenderView, snapshot: ViewSnapshot): void {
		for (const layer of getShownLayers(scene, this.isBackground)) {
			const shown = this.quads.get(layer)?.shown;
			// -1 is no texture's id, so a layer still without a quad differs from one with any
			// texture. The version tells when the same texture gets new content.
			snapshot.addAll([shown?.id ?? -1, shown?.version ?? 0]);
		}
	}

	isNeeded(): boolean {
		return this.quads.size > 0;
	}

	draw({ scene, drawnCamera }: RenderView): void {
		const { renderer } = this.context.shared;
		drawWithGBuffer(renderer, drawnCamera, () => this.drawLayers(scene, renderer));
	}

	private drawLayers(scene: Scene, renderer: SceneContext["shared"]["renderer"]): void {
		const { autoClear } = renderer;
		if (this.isBackground && scene.autoClear) {
			setClearColor(renderer, scene);
			// Clears colour only; depth and stencil stay as they are.
			renderer.clear(true, false, false);
		}
		// Otherwise each quad could clear the target and wipe out the layers below it. The old
		// value is put back afterwards for whatever draws next.
		renderer.autoClear = false;
		for (const layer of getShownLayers(scene, this.isBackground)) {
			this.quads.get(layer)?.render(renderer);
		}
		renderer.autoClear = autoClear;
	}

	dispose(): void {
		for (const quad of this.quads.values()) {
			quad.dispose();
		}
		this.quads.clear();
	}
}
