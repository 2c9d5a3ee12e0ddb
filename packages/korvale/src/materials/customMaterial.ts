import type { CustomShader } from "../draw/surface/customShader.ts";
import { Color3 } from "../maths/color.ts";
import type { RenderTargetTexture } from "../textures/index.ts";
import type { ImageProcessingConfiguration } from "./imageProcessingConfiguration.ts";
import { Material } from "./material.ts";

/**
 * Base of materials that bring a shader of their own. It says what colour the surface has; lights, shadows, fog, the clip
 * plane, instances, bones and morph targets come from the engine. To write one, copy a small one of korvale-materials.
 */
export abstract class CustomMaterial extends Material {
	/** For those whose colours can be finished in the material itself. */
	imageProcessingConfiguration?: ImageProcessingConfiguration;

	/** All materials with the same custom shader share one compiled shader, and those with the same textures one draw call. */
	abstract get customShader(): CustomShader;

	/** Whether lights affect it; else its colours show as they are. */
	get isLit(): boolean {
		return false;
	}

	/** What lies behind it shows through it, as its custom shader must say too. */
	get isTransmissive(): boolean {
		return false;
	}

	/** Colour of the specular highlights. */
	get highlights(): Color3 {
		return Color3.Black();
	}

	/** Shows what stands on the other side of the surface, as a level mirror does; its list says which meshes. */
	get mirror(): RenderTargetTexture | null {
		return null;
	}

	/** The present value under a name that the custom shader lists. */
	getUniform(name: string): unknown {
		return (this as unknown as Record<string, unknown>)[name];
	}

	/** Seconds, for shaders that animate by themselves. It stands still while no frames run. */
	get time(): number {
		return (this.getEngine().frameStart / 1000) % 10_000;
	}
}
