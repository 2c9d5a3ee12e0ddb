import type { AbstractMesh } from "../meshes/abstractMesh.ts";
import { isDeformed } from "../meshes/deformation.ts";
import type { Scene } from "../scene/index.ts";
import { type MeshPredicate, sceneServices, type TrianglePredicate } from "../scene/services.ts";
import { refreshWorldMatrices } from "../scene/worldMatrix.ts";
import { PickingInfo } from "./pickingInfo.ts";
import { pickMesh } from "./pickMesh.ts";
import type { Ray } from "./ray.ts";

interface Candidate {
	mesh: AbstractMesh;
	/** Where the ray enters the mesh's box. */
	enters: number;
}

function isPickable(mesh: AbstractMesh): boolean {
	return mesh.isPickable && mesh.isVisible && !mesh.isBlocked && mesh.isEnabled();
}

/** Where along the ray the world box of a mesh begins; infinite when the ray misses it. */
function enterBox(mesh: AbstractMesh, ray: Ray): number {
	const { minimumWorld: low, maximumWorld: high } = mesh.boundingInfo.boundingBox;
	const { origin, direction } = ray;
	let near = 0;
	let far = ray.length;
	const clip = (lowest: number, highest: number, from: number, along: number): void => {
		if (along === 0) {
			far = from < lowest || from > highest ? -1 : far;
			return;
		}
		const one = (lowest - from) / along;
		const other = (highest - from) / along;
		near = Math.max(near, Math.min(one, other));
		far = Math.min(far, Math.max(one, other));
	};
	clip(low.x, high.x, origin.x, direction.x);
	clip(low.y, high.y, origin.y, direction.y);
	clip(low.z, high.z, origin.z, direction.z);
	// A little room for rounding: grounds and planes have flat boxes.
	return near <= far + Math.abs(far) * 1e-6 ? near : Number.POSITIVE_INFINITY;
}

function findCandidates(scene: Scene, ray: Ray, predicate: MeshPredicate): Candidate[] {
	refreshWorldMatrices([scene.meshes]);
	const candidates: Candidate[] = [];
	for (const mesh of scene.meshes) {
		if (mesh.getTotalVertices() === 0) {
			continue;
		}
		// Bones and targets can carry vertices out of the box.
		const enters = isDeformed(mesh) ? 0 : enterBox(mesh, ray);
		if (enters < Number.POSITIVE_INFINITY && predicate(mesh)) {
			candidates.push({ mesh, enters });
		}
	}
	return candidates.sort((a, b) => a.enters - b.enters);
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
		if (enters > limit) {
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
