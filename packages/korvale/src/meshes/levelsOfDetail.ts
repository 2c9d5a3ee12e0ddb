import { Vector3 } from "../maths/vector3.ts";
import type { AbstractMesh } from "./abstractMesh.ts";
import type { InstancedMesh } from "./instancedMesh.ts";
import type { Mesh } from "./mesh.ts";

export interface LevelOfDetail {
	/** The distance to the camera from which on this level is used. */
	distanceOrScreenCoverage: number;
	/** Null: nothing is drawn from this distance on. */
	mesh: Mesh | null;
}

/** The meshes that are drawn instead of a mesh from certain distances on, sorted by distance, the farthest first. */
export class LevelsOfDetail {
	readonly levels: LevelOfDetail[] = [];

	add(distance: number, mesh: Mesh | null): void {
		// Inserted after equal distances, to keep their order.
		const next = this.levels.findIndex((level) => level.distanceOrScreenCoverage < distance);
		this.levels.splice(next < 0 ? this.levels.length : next, 0, { distanceOrScreenCoverage: distance, mesh });
	}

	remove(mesh: Mesh | null): void {
		for (let index = this.levels.length - 1; index >= 0; index--) {
			if (this.levels[index]!.mesh === mesh) {
				this.levels.splice(index, 1);
			}
		}
	}

	/** The mesh to draw instead of `master`; null when it is too far away to be drawn. */
	meshAt(distance: number, master: Mesh): Mesh | null {
		for (const level of this.levels) {
			if (distance >= level.distanceOrScreenCoverage) {
				return level.mesh;
			}
		}
		return master;
	}
}

/** The mesh that defines the look of this one as seen from `eye`: itself, its source or a level of detail; null when it is too far away. */
export function findShownMesh(mesh: AbstractMesh, eye: Vector3): Mesh | null {
	const source = mesh.isAnInstance ? (mesh as InstancedMesh).sourceMesh : (mesh as Mesh); // there are no other kinds
	return source.getLODLevels().length > 0 ? source.getLODAt(Vector3.Distance(mesh.boundingInfo.boundingSphere.centerWorld, eye)) : source;
}
