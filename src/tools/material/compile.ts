import type { Scene } from "korvale";
import { listShown } from "../scene/contents.ts";

/** Prepares all materials for the meshes that use them, so that the first frames don't stall. */
export async function forceCompileAllSceneMaterials(scene: Scene): Promise<void> {
	const compilations = listShown(scene, "meshes").flatMap((mesh) => {
		if (mesh.isAnInstance) {
			return [];
		}
		const material = mesh.material ?? scene.defaultMaterial;
		const useInstances = "instances" in mesh && (mesh.instances as unknown[]).length > 0;
		return material
			.forceCompilationAsync(mesh, { clipPlane: scene.clipPlane !== null, useInstances })
			.catch((error) => console.error("Failed to force compile material", material.name, "for mesh", mesh.name, ":", error));
	});
	await Promise.all(compilations);
}
