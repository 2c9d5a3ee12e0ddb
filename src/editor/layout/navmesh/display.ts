import { type Mesh, type StandardMaterial, SubMesh } from "korvale";
import { makeOverlay } from "../../../tools/scene/overlay.ts";
import { createOverlayMaterial, navMeshColor } from "./overlay-material.ts";

/** Shows a mesh over the scene until it is disposed with its material. */
export function showOverlay(mesh: Mesh, material: StandardMaterial): Mesh {
	makeOverlay(mesh);
	mesh.material = material;
	mesh.receiveShadows = false;
	return mesh;
}

/**
 * Its large triangles cut through hills, so they are also seen through what is a little above them. Not so the level ones, which lie
 * exactly on their floor: a low platform would have the color of the ground below.
 */
export function showNavMesh(mesh: Mesh): Mesh {
	const positions = mesh.getVerticesData("position")!; // it was made with both
	const indices = mesh.getIndices()!;
	const sloping: number[] = [];
	const level: number[] = [];
	for (let at = 0; at < indices.length; at += 3) {
		const [a, b, c] = [indices[at]!, indices[at + 1]!, indices[at + 2]!];
		const height = positions[a * 3 + 1];
		const isLevel = positions[b * 3 + 1] === height && positions[c * 3 + 1] === height;
		(isLevel ? level : sloping).push(a, b, c);
	}
	mesh.setIndices([...sloping, ...level]);
	const floors = mesh.clone("navmesh floors", mesh, true)!; // shares the vertices
	const show = (part: Mesh, start: number, count: number) => {
		part.subMeshes = [];
		new SubMesh(0, 0, part.getTotalVertices(), start, count, part);
		const material = createOverlayMaterial(part.getScene(), "navmesh-debug-material", navMeshColor, 0.35);
		showOverlay(part, material);
		return material;
	};
	show(mesh, 0, sloping.length);
	Object.assign(show(floors, sloping.length, level.length), { zOffset: -1, zOffsetUnits: -4 });
	return mesh;
}
