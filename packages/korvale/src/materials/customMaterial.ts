import type { CustomShader } from "../draw/surface/customShader.ts";
import { Color3 } from "../maths/color.ts";
import type { RenderTargetTexture } from "../textures/index.ts";
import type { ImageProcessingConfiguration } from "./imageProcessingConfiguration.ts";
import { Material } from "./material.ts";

/**
 * Base class of materials with a shader of their own. The shader only defines the colour of the surface; lights, shadows, fog,
 * the clip plane, instances, bones and morph targets are added by the engine. To write one, copy a small one of
 * korvale-materials.
 */
export abstract class CustomMaterial extends Material {
	/** For materials that can compute their final colours themselves. */
	imageProcessingConfiguration?: ImageProcessingConfiguration;

	/** All materials with the same custom shader share one compiled shader, and those with the same textures one draw call. */
	abstract get customShader(): CustomShader;

	/** Whether lights affect it. Otherwise, its colours are shown as they are. */
	get isLit(): boolean {
		return false;
	}

	/** Objects behind it are visible. The custom shader has to support this, too. */
	get isTransmissive(): boolean {
		return false;
	}

	/** Colour of the specular highlights. */
	get highlights(): Color3 {
		return Color3.Black();
	}

	/** A planar reflection of the objects in its list, as in a mirror. */
	get mirror(): RenderTargetTexture | null {
		return null;
	}

	/** The current value of a name that the custom shader lists. */
	getUniform(name: string): unknown {
		return (this as unknown as Record<string, unknown>)[name];
	}

	/** Seconds, for animated shaders. They keep up with the scene, also in a video, whose frames take longer to draw. */
	get time(): number {
		return (this.getScene().time / 1000) % 10_000;
	}
}
