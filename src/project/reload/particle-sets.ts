/*
 * Rebuilds the scene's particle meshes from the data of a changed file, which comes from the disk
 * or from another window.
 */
import type { PlainRecord } from "korvale";
import type { EditorWindow } from "../../editor/editor-window.ts";
import { normalizeNodeParticleSystemSetUniqueIds } from "../../tools/block-ids.ts";
import { isNodeParticleSystemSetMesh } from "../../tools/guards/particles.ts";
import { listShown, listUndone } from "../../tools/scene/contents.ts";

/** Builds all effects again that come from the file with this `id`. */
export async function reloadNodeParticleSystemSets({ layout: { preview } }: EditorWindow, data: PlainRecord): Promise<number> {
	// The set keeps a mesh that is in both lists from being built twice. Without a scene the
	// result is 0.
	const meshes = [...new Set(preview.scene ? [...listShown(preview.scene, "meshes"), ...listUndone()] : [])]
		.filter(isNodeParticleSystemSetMesh)
		.filter(({ nodeParticleSystemSet }) => nodeParticleSystemSet?.id === data.id);
	for (const mesh of meshes) {
		// One after another: if a build rejects, the later meshes keep their old effect.
		await mesh.buildNodeParticleSystemSet(data);
		// Read anew, since the filter's finding may no longer hold after the wait.
		if (mesh.nodeParticleSystemSet) {
			normalizeNodeParticleSystemSetUniqueIds(mesh.nodeParticleSystemSet, data);
		}
	}
	return meshes.length;
}
