// Shaders that materials bring along. A painting lists the values that it reads; they travel in the same table as those of
// all other surfaces, so that a change of one is a write into an array.

import type { Value } from "../tsl.ts";
import type { ShaderContext } from "./shaderContext.ts";

/** A colour is one that screens show; the shader gets it as an amount of light. */
export type ShaderUniformType = "number" | "vector2" | "vector3" | "vector4" | "color" | "color4" | "matrix";

/** What a picture holds: colours, other numbers, or bumps, which are flat where there is no picture. */
export type ShaderTextureType = "color" | "numbers" | "normalMap";

export interface CustomShader {
	/** By the names of the material's properties; see `PaintedMaterial.getPaintValue`. */
	readonly values: Readonly<Record<string, ShaderUniformType>>;
	readonly textures: Readonly<Record<string, ShaderTextureType>>;
	/** Gives the colour and alpha of a pixel, before any lamp shines on it. */
	color(context: ShaderContext): Value;
	/** Gives the direction into which the surface looks, in the world. */
	normal?(context: ShaderContext): Value;
	/** Gives the place of a corner in the world. */
	position?(context: ShaderContext): Value;
	/** What lamps shine on, each as if it were alone. Without it that is one matt layer of the colour that `paint` gives. */
	layers?(context: ShaderContext): LitLayer[];
	/** Lamps shine on the layers as on a surface after physics. */
	readonly isPhysical?: boolean;
	/** Gets the light that comes from the surface, and from each of its layers, and gives what is seen of it. */
	output?(light: Value, context: ShaderContext, layers: readonly Value[]): Value;
	/** It puts the scene's fog over its colours itself. */
	readonly appliesFog?: boolean;
	/** It reads `Brush.lookAround`. */
	readonly usesEnvironment?: boolean;
	/** It reads `Brush.lookBehind`; see `PaintedMaterial.isGlass`. */
	readonly usesTransmission?: boolean;
}

/** What lamps shine on. */
export interface LitLayer {
	color: Value;
	/** In the world. */
	normal: Value;
	metallic: Value;
	roughness: Value;
	/** 1, or 0 for one without highlights. */
	gloss: Value;
}
