import type { AbstractMesh, Scene } from "korvale";
import { findEffect, lightScatteringKind } from "korvale-editor-tools";
import { WaterMaterial } from "korvale-materials";
import { listOwn, listShown } from "../../tools/scene/contents.ts";
import { findByPath, getObjectPath } from "../../tools/scene/object-path.ts";

/** When a link or a model is read again, light scattering and water must refer to its new meshes. */
export function renewHeldMeshes(scene: Scene): void {
	const renew = (mesh: AbstractMesh) => findByPath(listShown(scene, "meshes"), getObjectPath(mesh)) ?? mesh;
	for (const camera of listOwn(scene, "cameras")) {
		const rays = findEffect(lightScatteringKind, camera);
		if (rays?.mesh?.isDisposed()) {
			rays.mesh = renew(rays.mesh);
		}
	}
	for (const water of listOwn(scene, "materials").filter((material) => material instanceof WaterMaterial)) {
		const names = water.mirroredMeshes;
		water.mirroredMeshes = names; // it looks for them
	}
}
