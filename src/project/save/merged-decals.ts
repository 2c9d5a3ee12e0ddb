import { type Light, type Material, Mesh, type PBRMaterial, type PlainRecord, type Scene, Tools } from "korvale";
import type { EditorWindow } from "../../editor/editor-window.ts";
import { GeometryFiles } from "../../kinds/mesh/geometry-files.ts";
import { isMesh } from "../../tools/guards/nodes.ts";
import { isNodeFromStaticGroup } from "../../tools/node/parenting.ts";
import { reasonOf } from "../../tools/reason.ts";
import { listOwn, listShown } from "../../tools/scene/contents.ts";
import { UniqueNumber } from "../../tools/tools.ts";
import { findLeftOut } from "../export/left-out.ts";
import type { SceneWriter } from "./scene-writer.ts";

/**
 * Games can draw the decals of static groups that share a material as one mesh. The merged meshes exist in the files
 * only; the scene keeps its single decals.
 */
export async function saveMergedDecals(editor: EditorWindow, scene: Scene, writer: SceneWriter): Promise<void> {
	const groups = groupDecals(scene);
	if (groups.size === 0) {
		return;
	}
	const previous = await writer.readJson<PlainRecord[]>("decals.json", []);
	const geometries = new GeometryFiles(writer);
	const records: PlainRecord[] = [];
	const needed: Promise<void>[] = [];
	for (const [material, decals] of groups) {
		await writer.yielder.yieldIfDue();
		if (decals.length < 2) {
			continue;
		}
		let merged: Mesh | null = null;
		try {
			// The same group keeps its identity from one save to the next.
			const known = previous.find((entry) => entry?.materialId === material.id);
			merged = mergeDecals(material, decals, known);
			if (!merged?.geometry) {
				editor.layout.console.warn(`Failed to merge decals "${decals[0]!.name}": geometry not found.`);
				continue;
			}
			const record = merged.serialize();
			geometries.extract(merged, record, { geometries: { vertexData: [] } }, (data) => needed.push(data));
			records.push(record);
		} catch (error) {
			writer.report(`Failed to merge decals "${decals[0]!.name}":`);
			writer.report(reasonOf(error));
		} finally {
			merged?.dispose(false, false);
		}
	}
	await writer.save(null, "decals.json", "Failed to write merged decals", (need) => {
		needed.forEach(need);
		return JSON.stringify(records);
	});
}

/** Replaces the decals of a scene by merged ones, when it was only opened for an export. */
export function replaceDecals(scene: Scene): void {
	const { isLeftOut } = findLeftOut(scene);
	const lights = listShown(scene, "lights").filter((light) => light.isEnabled());
	for (const light of lights) {
		light.getWorldMatrix();
	}
	for (const [material, all] of groupDecals(scene, true)) {
		// Not hidden decals, which would become visible, and none with children, which would be removed.
		const decals = all.filter(
			(decal) => !isLeftOut(decal) && isFullyShown(decal) && decal.instances.length === 0 && decal.getDescendants(true).length === 0,
		);
		replaceByMerged(material, decals, lights);
	}
}

/** A mesh gets only as many lights as its material takes. Where more reach the merged decals than the single ones, each half is merged alone. */
function replaceByMerged(material: Material, decals: Mesh[], lights: Light[]): void {
	const [first] = decals;
	// With the identity of a decal that goes, the same scene gives the same files each time.
	const identity = { id: first?.id, uniqueId: first?.uniqueId, geometryUniqueId: first?.geometry?.uniqueId };
	const merged = decals.length > 1 ? mergeDecals(material, decals, identity) : null;
	if (!merged?.geometry) {
		return;
	}
	merged.geometry.id = `${merged.id}_merged_decals`;
	const { maxSimultaneousLights = Number.POSITIVE_INFINITY } = material as Partial<PBRMaterial>;
	const reaching = lights.filter((light) => light.reaches(merged));
	if (reaching.length <= maxSimultaneousLights || reaching.every((light) => decals.every((decal) => light.reaches(decal)))) {
		for (const decal of decals) {
			decal.dispose(false, false);
		}
		return;
	}
	const { extendSizeWorld } = merged.boundingInfo.boundingBox;
	merged.dispose(false, false);
	const axis = (["x", "y", "z"] as const).reduce((longest, axis) => (extendSizeWorld[axis] > extendSizeWorld[longest] ? axis : longest));
	const placeOf = ({ boundingInfo }: Mesh) => boundingInfo.boundingBox.centerWorld[axis];
	const sorted = decals.toSorted((a, b) => placeOf(a) - placeOf(b));
	const half = Math.ceil(sorted.length / 2);
	replaceByMerged(material, sorted.slice(0, half), lights);
	replaceByMerged(material, sorted.slice(half), lights);
}

const isFullyShown = (decal: Mesh) => decal.isEnabled() && decal.isVisible && decal.visibility === 1;

/** By material, in the order of the scene. */
function groupDecals(scene: Scene, withLinked = false): Map<Material, Mesh[]> {
	const groups = new Map<Material, Mesh[]>();
	for (const mesh of withLinked ? listShown(scene, "meshes") : listOwn(scene, "meshes")) {
		const isDecal = mesh.metadata?.decal && !mesh.metadata.scripts && isMesh(mesh) && isNodeFromStaticGroup(mesh);
		if (isDecal && mesh.material && mesh.material !== scene.defaultMaterial) {
			groups.set(mesh.material, [...(groups.get(mesh.material) ?? []), mesh as Mesh]);
		}
	}
	return groups;
}

function mergeDecals(material: Material, decals: Mesh[], identity?: PlainRecord): Mesh | null {
	const merged = Mesh.MergeMeshes(decals, { disposeSource: false, allow32BitsIndices: true });
	if (!merged) {
		return null;
	}
	merged.id = identity?.id ?? Tools.RandomId();
	merged.uniqueId = identity?.uniqueId ?? UniqueNumber.Get();
	merged.material = material;
	merged.isPickable = false;
	merged.receiveShadows = true;
	merged.metadata = { decal: {}, isStaticGroup: true, mergedMeshesIds: decals.map((decal) => decal.id) };
	if (merged.geometry) {
		merged.geometry.id = `${material.id}_merged_decals`;
		merged.geometry.uniqueId = identity?.geometryUniqueId ?? UniqueNumber.Get();
	}
	return merged;
}
