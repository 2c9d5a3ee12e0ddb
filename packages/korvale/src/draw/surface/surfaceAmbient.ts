import { tsl, type Value } from "../tsl.ts";
import { sceneRows } from "../valueTable.ts";
import type { ShaderVariant } from "./shaderVariant.ts";
import type { SurfaceTextures } from "./surfaceTextures.ts";

const { vec3, mix } = tsl;

/** Ambient occlusion from the surface's textures; null: none. */
export function ambientShare(variant: ShaderVariant, textures: SurfaceTextures): Value | null {
	const ambient = textures.read("ambient");
	const metal = variant.has("ambientFromRed") ? textures.read("metallic") : null;
	if (!ambient && !metal) {
		return null;
	}
	const seen = ambient ? (variant.has("ambientInGray") ? vec3(ambient.r) : ambient.rgb) : vec3(metal!.r);
	return mix(vec3(1), seen, textures.row("ambient").w).toVar();
}

/** The scene's ambient light times the material's ambient colour, before the surface's own colour. */
export function ambientLight(textures: SurfaceTextures): Value {
	return sceneRows.row("ambient").rgb.mul(textures.row("ambient").rgb);
}
