import { sceneRows } from "../parameters.ts";
import { tsl, type Value } from "../shaderWords.ts";
import type { SurfacePictures } from "./surfacePictures.ts";
import type { SurfaceShape } from "./surfaceShape.ts";

const { vec3, mix } = tsl;

/** How much of the light from all around reaches the surface, by its pictures; null: all of it. */
export function ambientShare(shape: SurfaceShape, pictures: SurfacePictures): Value | null {
	const ambient = pictures.read("ambient");
	const metal = shape.has("ambientFromRed") ? pictures.read("metallic") : null;
	if (!ambient && !metal) {
		return null;
	}
	const seen = ambient ? (shape.has("ambientInGray") ? vec3(ambient.r) : ambient.rgb) : vec3(metal!.r);
	return mix(vec3(1), seen, pictures.row("ambient").w).toVar();
}

/** The scene's ambient light as the surface answers it, before the surface's own colour. */
export function ambientLight(pictures: SurfacePictures): Value {
	return sceneRows.row("ambient").rgb.mul(pictures.row("ambient").rgb);
}
