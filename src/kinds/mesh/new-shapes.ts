import type { Mesh } from "korvale";
import { isMesh } from "../../tools/guards/nodes.ts";
import { getDecalSource, isDecal, projectDecal } from "../../tools/mesh/decal.ts";
import { listOwn } from "../../tools/scene/contents.ts";
import { getCollisionMeshFor } from "./collision.ts";

const reshaped = new Set<Mesh>();

/** To be called by whoever gives meshes another shape. Their colliders and decals get it once the edit is complete. */
export function noteNewShape(meshes: Iterable<Mesh>): void {
	for (const mesh of meshes) {
		reshaped.add(mesh);
	}
}

/** Makes anew what was made of the former shapes. */
export function followNewShapes(): void {
	const meshes = [...reshaped].filter((mesh) => !mesh.isDisposed());
	reshaped.clear();
	for (const mesh of meshes) {
		const collider = getCollisionMeshFor(mesh);
		void collider?.setType(collider.type, mesh);
	}
	const sources = new Set<unknown>(meshes.flatMap((mesh) => [mesh, ...mesh.instances]));
	for (const scene of new Set(meshes.map((mesh) => mesh.getScene()))) {
		for (const decal of listOwn(scene, "meshes").filter(isMesh).filter(isDecal)) {
			if (sources.has(getDecalSource(decal))) {
				projectDecal(decal);
			}
		}
	}
}
