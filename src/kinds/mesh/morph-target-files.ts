/*
 * Saves the morph targets of meshes and reads them back. A save writes a JSON record that carries
 * the id of its mesh, and puts the vertices of each target into a binary file that the record
 * points to through `delayLoadingFile`. A load goes the other way: it finds the mesh by `meshId`,
 * reads the binary contents into the targets of the record, then parses the filled record into a
 * manager and gives that to the mesh. Copies of a mesh get managers from the same record, with new
 * ids.
 */
import {
	type AbstractMesh,
	binaryMorphArrays,
	type MorphTarget,
	MorphTargetManager,
	type PlainRecord,
	ReadBinaryMorphTarget,
	type Scene,
} from "korvale";
import { withNewIds } from "../../tools/new-ids.ts";
import { listOwn } from "../../tools/scene/contents.ts";
import { createMismatchError, findDataEnd, getDataName, readData, type StoredArray } from "../files/data-files.ts";
import { readEach } from "../files/read-each.ts";
import { toFileText } from "../files/records.ts";
import type { SceneFileKind, SceneLoading, SceneSaving } from "../files/scene-file-kind.ts";
import { extractBinaryMorphTarget } from "./binary-geometry.ts";

/** The shapes that a mesh can take: a file named after the mesh, and one with the vertices of each shape. */
export const morphTargetFiles: SceneFileKind<AbstractMesh> = {
	folders: ["morphTargetManagers", "morphTargets"],
	isPartOfOthers: true,
	find: findMorphedMeshes,
	async load(entries, loading) {
		const names = entries.map((entry) => `morphTargetManagers/${entry}`);
		const meshes = new Map(loading.lists.meshes.map((mesh) => [mesh.id, mesh]));
		await readEach(names, "morph target manager", loading, async (record, name) => {
			const mesh = meshes.get(record.meshId);
			if (mesh) {
				// Loading writes the vertices into the record it is given. The clone keeps the
				// record as it was read, for the copies below.
				await loadManager(mesh, structuredClone(record), loading);
				loading.claim(name);
			}
			for (const id of loading.copies.get(record.meshId) ?? []) {
				await loadManager(meshes.get(id)!, copyManager(record), loading); // it has just been read
			}
		});
	},
	startSaving: (saving) => ({ save: (mesh) => saveManager(mesh, saving) }),
};

function findMorphedMeshes(scene: Scene): AbstractMesh[] {
	return listOwn(scene, "meshes").filter((mesh) => !mesh.isAnInstance && mesh.morphTargetManager && !mesh.metadata?.notVisibleInGraph);
}

const copyManager = (record: PlainRecord): PlainRecord => ({ ...withNewIds(record), targets: record.targets.map(withNewIds) });

const listArrays = (target: PlainRecord): StoredArray[] =>
	binaryMorphArrays
		.map((key) => ({ offset: target[`${key}Offset`], count: target[`${key}Count`] }))
		.filter(({ offset, count }) => offset !== undefined || count); // other programs leave out where nothing begins

async function loadManager(mesh: AbstractMesh, record: PlainRecord, loading: SceneLoading): Promise<void> {
	// The index is taken before targets without a file are filtered out, so it stays the place in
	// the whole list. If target 0 has no file and target 1 has one, `names[0]` belongs to
	// `getTarget(1)`.
	const targets = [...((record.targets ?? []) as PlainRecord[]).entries()].filter(([, target]) => target.delayLoadingFile);
	const names = targets.map(([, target]) => getDataName("morphTargets", target.delayLoadingFile));
	const contents = await readData(names, loading);
	for (const [index, content] of contents.entries()) {
		const [, target] = targets[index]!;
		// A content that is too long is refused like one that is too short. This comes before the
		// manager is made, so the mesh keeps what it had.
		if (findDataEnd(listArrays(target)) !== content.byteLength) {
			throw createMismatchError(names[index]!, `the morph target "${target.name}"`, contents[index]!);
		}
		ReadBinaryMorphTarget(content, target);
	}
	const manager = loading.make(() => MorphTargetManager.Parse(record, mesh.getScene()));
	mesh.morphTargetManager = manager;
	for (const [index, name] of names.entries()) {
		const target = manager.getTarget(targets[index]![0]);
		loading.rememberData(target, { name, version: String(target.version) }, contents[index]!);
		loading.claim(name);
	}
}

function saveManager(mesh: AbstractMesh, saving: SceneSaving): Promise<void> {
	const failure = `Failed to write morph target manager for mesh ${mesh.name}`;
	return saving.save("morphTargetManagers", `${mesh.id}.json`, failure, (need) => {
		const manager = mesh.morphTargetManager!; // those without have no such file
		// A load goes by this `meshId`, not by the name of the file.
		const record: PlainRecord = { ...manager.serialize(false), meshId: mesh.id };
		for (const [index, target] of record.targets.entries()) {
			// `saveTarget` sets `delayLoadingFile` before it returns its promise. If it awaited
			// something first, the text made below would lack the path.
			need(saveTarget(manager.getTarget(index), target, mesh.name, saving));
		}
		return toFileText(record);
	});
}

function saveTarget(target: MorphTarget, record: PlainRecord, meshName: string, saving: SceneSaving): Promise<void> {
	const name = saving.getName("morphTargets", `${target.id}.korvalebinarymeshdata`);
	record.delayLoadingFile = `${saving.relativeScenePath}/${name}`;
	const getBytes = extractBinaryMorphTarget(record, target);
	const failure = `Failed to write morph target binary geometry for mesh ${meshName}`;
	return saving.saveData(target, { name, version: String(target.version) }, failure, getBytes);
}
