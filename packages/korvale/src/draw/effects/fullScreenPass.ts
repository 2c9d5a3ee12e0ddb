import {
	CustomBlending,
	DepthTexture,
	Texture as DrawnTexture,
	NodeMaterial,
	OneFactor,
	OneMinusSrcAlphaFactor,
	QuadMesh,
	type RenderTarget,
	type Texture,
	type WebGPURenderer,
} from "three/webgpu";
import { isWholeCanvas, RepeatedQuad } from "../threeInternals/repeatedQuad.ts";
import { targetInput } from "../threeInternals/textureInput.ts";
import { asNode, tsl, type Value } from "../tsl.ts";

/** Texture coordinates of the pixel that a pass draws: 0, 0 is the top left corner, 1, 1 the bottom right one. */
export const passUv = tsl.uv();

const colorPlaceholder = new DrawnTexture();
const depthPlaceholder = new DepthTexture(1, 1);

/** The texture of a target that a pass reads. Set its `value` before each draw; read it elsewhere with `sample`. */
export const inputTexture = (isDepth = false): Value & { value: Texture } =>
	targetInput(isDepth ? depthPlaceholder : colorPlaceholder, passUv) as Value & { value: Texture };

/** Draws one full-screen quad. Built once, drawn as often as one likes. */
export class FullScreenPass {
	private readonly material = new NodeMaterial();
	private readonly quad = new QuadMesh(this.material);
	private readonly repeated = new RepeatedQuad(this.quad);
	private readonly repeatedOnCanvas = new RepeatedQuad(this.quad);

	/** `getColor` gives the colour at `passUv`. */
	constructor(name: string, getColor: () => Value) {
		this.material.name = name;
		this.material.fragmentNode = asNode(tsl.Fn(getColor)());
		this.material.depthTest = this.material.depthWrite = false;
	}

	/** Blends it over what is there. Its colours are already multiplied by their alpha. */
	overlay(): this {
		const { material } = this;
		material.transparent = true;
		material.blending = CustomBlending;
		material.blendSrc = material.blendSrcAlpha = OneFactor;
		material.blendDst = material.blendDstAlpha = OneMinusSrcAlphaFactor;
		return this;
	}

	/** Into the renderer's present target. */
	render(renderer: WebGPURenderer): void {
		if (isWholeCanvas(renderer)) {
			this.repeatedOnCanvas.render(renderer, null);
		} else {
			this.quad.render(renderer);
		}
	}

	/** Into a target of its own, with which it may be drawn often. */
	renderInto(target: RenderTarget, renderer: WebGPURenderer): void {
		this.repeated.render(renderer, target);
	}

	dispose(): void {
		this.material.dispose();
	}
}
