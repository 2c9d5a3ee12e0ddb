import type { AbstractMesh } from "../../meshes/index.ts";

/** Meshes that are drawn an additional time: into a light's shadow maps, for an outline, in a mirror. */
export class MeshList {
	/** Increases when a mesh is added or removed. */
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

	/** Returns whether the list has changed. */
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
