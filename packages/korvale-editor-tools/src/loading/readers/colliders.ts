import type { ExportedScene } from "./exported-scene.ts";

/** Shapes that only stop things. Their material stays out of the file. */
export function readColliders({ scene }: ExportedScene): void {
	for (const mesh of scene.meshes) {
		const source = "sourceMesh" in mesh ? (mesh.sourceMesh as typeof mesh) : mesh; // only instances have one
		if (source.metadata?.isCollisionMesh) {
			mesh.isVisible = false;
		}
	}
}
