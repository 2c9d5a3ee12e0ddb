// Shaders that materials bring along. A custom shader lists the uniforms that it reads; they lie in the same table as those of
// all other surfaces, so that a change of one is a write into an array.

import type { Value } from "../tsl.ts";
import type { ShaderContext } from "./shaderContext.ts";

/** Colours are sRGB; the shader gets them linear. */
export type ShaderUniformType = "number" | "vector2" | "vector3" | "vector4" | "color" | "color4" | "matrix";

/** What a texture holds: colours, other values, or a normal map, which is flat where there is no texture. */
export type ShaderTextureType = "color" | "numbers" | "normalMap";

export interface CustomShader {
	/** By the names of the material's properties; see `CustomMaterial.getUniform`. */
	readonly values: Readonly<Record<string, ShaderUniformType>>;
	readonly textures: Readonly<Record<string, ShaderTextureType>>;
	/** Gives the colour and alpha of a pixel, before any lighting. */
	color(context: ShaderContext): Value;
	/** Gives the surface's normal, in the world. */
	normal?(context: ShaderContext): Value;
	/** Gives the position of a vertex in the world. */
	position?(context: ShaderContext): Value;
	/** What is lit, each layer as if it were alone. Without it that is one diffuse layer of the colour that `color` gives. */
	layers?(context: ShaderContext): LitLayer[];
	/** The layers are lit with physically based shading. */
	readonly isPhysical?: boolean;
	/** Gets the light of the whole surface and of each of its layers, and gives the final colour. */
	output?(light: Value, context: ShaderContext, layers: readonly Value[]): Value;
	/** Its colour leaves out pixels, even if the material is opaque. */
	readonly discards?: boolean;
	/** Its colour is light that it gives off by itself. */
	readonly glows?: boolean;
	/** Shadows follow the vertices that it moves. Those of water stay: a pond would have all of them drawn again in every frame. */
	readonly movesShadows?: boolean;
	/** It applies the scene's fog itself. */
	readonly appliesFog?: boolean;
	/** It calls `ShaderContext.sampleEnvironment`. */
	readonly usesEnvironment?: boolean;
	/** It calls `ShaderContext.sampleTransmission`; see `CustomMaterial.isTransmissive`. */
	readonly usesTransmission?: boolean;
}

/** One lit layer of a surface. */
export interface LitLayer {
	color: Value;
	/** In the world. */
	normal: Value;
	metallic: Value;
	roughness: Value;
	/** 1, or 0 for one without highlights. */
	gloss: Value;
}
