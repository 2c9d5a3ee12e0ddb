import type { AbstractMesh } from "../../meshes/index.ts";
import { OverrideMaterial } from "../scene/overrideMaterial.ts";
import type { SurfaceMaterial } from "../surface/surfaceMaterial.ts";
import type { Extent } from "./shadowCamera.ts";

/** Shadow maps only need depth. */
export function makeCaster(surface: SurfaceMaterial): OverrideMaterial {
	const material = new OverrideMaterial(surface, { passesLight: true });
	material.colorWrite = false;
	return material;
}

/** Where a texture tells what is glass, the rest casts a shadow as usual. */
export const isTransparent = ({ variant }: SurfaceMaterial): boolean =>
	variant.has("blended") || (variant.has("refraction") && variant.useOf("refraction") === 0);

/** Objects that surround everything, such as a skybox, would put the whole scene in the shadow. */
export const canCast = (mesh: AbstractMesh): boolean => !mesh.infiniteDistance;

/** Widens an extent in three.js world space by a mesh. */
export function includeMesh({ low, high }: Extent, mesh: AbstractMesh): void {
	const { minimumWorld, maximumWorld } = mesh.boundingInfo.boundingBox;
	low.set(Math.min(low.x, minimumWorld.x), Math.min(low.y, minimumWorld.y), Math.min(low.z, -maximumWorld.z));
	high.set(Math.max(high.x, maximumWorld.x), Math.max(high.y, maximumWorld.y), Math.max(high.z, -minimumWorld.z));
}
