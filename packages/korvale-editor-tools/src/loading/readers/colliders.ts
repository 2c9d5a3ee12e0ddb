import type { ExportedScene } from "./exported-scene.ts";

/** Invisible meshes that only collide. Their materials aren't exported. */
export function readColliders({ scene, former }: ExportedScene): void {
	for (const mesh of scene.meshes.filter((mesh) => !former?.has(mesh))) {
		const source = "sourceMesh" in mesh ? (mesh.sourceMesh as typeof mesh) : mesh; // only instances have one
		if (source.metadata?.isCollisionMesh) {
			mesh.isVisible = false;
			const owner = mesh.parent as typeof mesh | null;
			if (owner) {
				// The switch of its mesh counts. In older exports, only that of the shape is on.
				owner.checkCollisions ||= mesh.checkCollisions;
				mesh.checkCollisions = true;
			}
		}
	}
}
