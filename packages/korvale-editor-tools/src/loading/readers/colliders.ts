import type { ExportedScene } from "./exported-scene.ts";

/** Invisible meshes that only collide. Their materials aren't exported. */
export function readColliders({ scene }: ExportedScene): void {
	for (const mesh of scene.meshes) {
		const source = "sourceMesh" in mesh ? (mesh.sourceMesh as typeof mesh) : mesh; // only instances have one
		if (source.metadata?.isCollisionMesh) {
			mesh.isVisible = false;
		}
	}
}
