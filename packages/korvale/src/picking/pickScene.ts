// Finding what a ray meets. First the boxes of all meshes (sceneBoxes.ts), then the triangles of those few whose box is
// met (pickMesh.ts) with the help of a BVH of the triangles (triangleBvh.ts).

import type { AbstractMesh } from "../meshes/abstractMesh.ts";
import type { Scene } from "../scene/index.ts";
import { type MeshPredicate, sceneServices, type TrianglePredicate } from "../scene/services.ts";
import { PickingInfo } from "./pickingInfo.ts";
import { pickMesh } from "./pickMesh.ts";
import type { Ray } from "./ray.ts";
import { SceneBoxes } from "./sceneBoxes.ts";

interface Candidate {
	mesh: AbstractMesh;
	/** Where the ray enters the mesh's box. */
	enters: number;
}

function isPickable(mesh: AbstractMesh): boolean {
	return mesh.isPickable && mesh.isVisible && !mesh.isBlocked && mesh.isEnabled();
}

/** The nearest first. A sky is behind everything, whatever its size. */
function findCandidates(scene: Scene, ray: Ray, predicate: MeshPredicate): Candidate[] {
	const candidates: Candidate[] = [];
	SceneBoxes.of(scene).visitAlong(ray, (mesh, enters) => {
		if (mesh.getTotalVertices() > 0 && predicate(mesh)) {
			candidates.push({ mesh, enters });
		}
	});
	return candidates.sort((a, b) => Number(a.mesh.infiniteDistance) - Number(b.mesh.infiniteDistance) || a.enters - b.enters);
}

export function pickWithRay(
	scene: Scene,
	ray: Ray,
	predicate: MeshPredicate = isPickable,
	trianglePredicate?: TrianglePredicate,
): PickingInfo {
	let best: PickingInfo | null = null;
	let limit = ray.length;
	for (const { mesh, enters } of findCandidates(scene, ray, predicate)) {
		if (enters > limit || (mesh.infiniteDistance && best?.pickedMesh?.infiniteDistance === false)) {
			break;
		}
		const found = pickMesh(mesh, ray, trianglePredicate, limit);
		if (found.hit) {
			best = found;
			limit = found.distance / ray.direction.length();
		}
	}
	if (best) {
		return best;
	}
	const nothing = new PickingInfo();
	nothing.ray = ray;
	return nothing;
}

/** The nearest hit of each mesh, nearest first. */
export function multiPickWithRay(scene: Scene, ray: Ray, predicate: MeshPredicate = isPickable): PickingInfo[] {
	return findCandidates(scene, ray, predicate)
		.map(({ mesh }) => pickMesh(mesh, ray))
		.filter((found) => found.hit)
		.sort((a, b) => a.distance - b.distance);
}

sceneServices.pickWithRay = pickWithRay;
sceneServices.multiPickWithRay = multiPickWithRay;
