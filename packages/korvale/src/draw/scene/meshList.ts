import type { AbstractMesh } from "../../meshes/index.ts";

/** Meshes that are drawn once more: into a light's shadow maps, for an outline, in a mirror. */
export class MeshList {
	/** Counts up when a mesh comes or goes. */
	version = 0;
	private members: ReadonlySet<AbstractMesh> = new Set();

	get size(): number {
		return this.members.size;
	}

	has(mesh: AbstractMesh): boolean {
		return this.members.has(mesh);
	}

	[Symbol.iterator](): Iterator<AbstractMesh> {
		return this.members[Symbol.iterator]();
	}

	/** Tells whether other meshes than before are in the list. */
	set(meshes: readonly AbstractMesh[] | ReadonlySet<AbstractMesh>): boolean {
		const members = new Set(meshes);
		if (members.size === this.members.size && [...members].every((mesh) => this.members.has(mesh))) {
			return false;
		}
		this.members = members;
		this.version++;
		return true;
	}
}
