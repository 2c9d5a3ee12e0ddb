import type { AbstractMesh } from "../../meshes/index.ts";

/** Lists of meshes that are drawn once more, each as one bit: into a light's shadow maps, or for an outline. */
export class MeshMarks {
	/** Meshes that came to a list or left one since they were last drawn. */
	readonly changed = new Set<AbstractMesh>();
	private readonly marks = new WeakMap<AbstractMesh, number>();

	of(mesh: AbstractMesh): number {
		return this.marks.get(mesh) ?? 0;
	}

	set(mesh: AbstractMesh, mark: number, isMarked: boolean): void {
		const former = this.of(mesh);
		const marks = isMarked ? former | mark : former & ~mark;
		if (marks !== former) {
			this.marks.set(mesh, marks);
			this.changed.add(mesh);
		}
	}
}
