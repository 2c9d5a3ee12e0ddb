import {
	type AbstractMesh,
	type MorphTarget,
	MorphTargetManager,
	type PlainRecord,
	ReadBinaryMorphTarget,
	type Scene,
	Tools,
} from "korvale";
import { listOwn } from "../../tools/scene/contents.ts";
import { UniqueNumber } from "../../tools/tools.ts";
import { isVisibleName } from "../files/file-for-each.ts";
import { toFileText } from "../files/records.ts";
import type { SceneFileKind, SceneLoading, SceneSaving } from "../files/scene-file-kind.ts";
import { SceneMark } from "../files/scene-mark.ts";
import { extractBinaryMorphTarget } from "./binary-geometry.ts";

/** The shapes that a mesh can take: a file named after the mesh, and one with the vertices of each shape. */
export const morphTargetFiles: SceneFileKind<AbstractMesh> = {
	folders: ["morphTargetManagers", "morphTargets"],
	isPartOfOthers: true,
	find: findMorphedMeshes,
	async load(names, loading) {
		const managers = names.filter(isVisibleName).map((entry) => `morphTargetManagers/${entry}`);
		const meshes = new Map(loading.lists.meshes.map((mesh) => [mesh.id, mesh]));
		for await (const { name, content } of loading.read(managers)) {
			const mark = new SceneMark(loading.lists);
			try {
				const record = loading.parse(name, content);
				const mesh = meshes.get(record.meshId);
				if (mesh) {
					await loadManager(mesh, structuredClone(record), loading);
					loading.claim(name);
				}
				for (const id of loading.copies.get(record.meshId) ?? []) {
					await loadManager(meshes.get(id)!, copyManager(record), loading); // it has just been read
				}
			} catch (error) {
				mark.disposeNewer();
				loading.fail("morph target manager", name, error);
			}
			loading.step();
			await loading.yielder.yieldIfDue();
		}
	},
	startSaving: (saving) => ({ save: (mesh) => saveManager(mesh, saving) }),
};

function findMorphedMeshes(scene: Scene): AbstractMesh[] {
	return listOwn(scene, "meshes").filter((mesh) => !mesh.isAnInstance && mesh.morphTargetManager && !mesh.metadata?.notVisibleInGraph);
}

function copyManager(record: PlainRecord): PlainRecord {
	const identify = (object: PlainRecord) => ({ ...object, id: Tools.RandomId(), uniqueId: UniqueNumber.Get() });
	return { ...identify(record), targets: record.targets.map(identify) };
}

/** Of the names of data files only the last part counts: the scene folder may have been moved. */
const getDataName = (path: string) => `morphTargets/${path.slice(path.lastIndexOf("/") + 1)}`;

async function loadManager(mesh: AbstractMesh, record: PlainRecord, loading: SceneLoading): Promise<void> {
	const targets = [...((record.targets ?? []) as PlainRecord[]).entries()].filter(([, target]) => target.delayLoadingFile);
	const names = targets.map(([, target]) => getDataName(target.delayLoadingFile));
	const contents: Uint8Array[] = [];
	for await (const { content } of loading.read(names)) {
		if (content instanceof Error) {
			throw content;
		}
		ReadBinaryMorphTarget(content, targets[contents.length]![1]);
		contents.push(content);
	}
	const manager = loading.make(() => attachManager(mesh, record));
	for (const [index, name] of names.entries()) {
		const target = manager.getTarget(targets[index]![0]);
		loading.rememberData(target, { name, version: String(target.version) }, contents[index]!);
		loading.claim(name);
	}
}

function attachManager(mesh: AbstractMesh, record: PlainRecord): MorphTargetManager {
	const manager = MorphTargetManager.Parse(record, mesh.getScene());
	manager.uniqueId = record.uniqueId ?? manager.uniqueId;
	for (const [index, target] of (record.targets as PlainRecord[]).entries()) {
		manager.getTarget(index).uniqueId = target.uniqueId ?? manager.getTarget(index).uniqueId;
	}
	mesh.morphTargetManager = manager;
	return manager;
}

function saveManager(mesh: AbstractMesh, saving: SceneSaving): Promise<void> {
	const failure = `Failed to write morph target manager for mesh ${mesh.name}`;
	return saving.save("morphTargetManagers", `${mesh.id}.json`, failure, (need) => {
		const manager = mesh.morphTargetManager!; // those without have no such file
		const record: PlainRecord = { ...manager.serialize(false), meshId: mesh.id, uniqueId: manager.uniqueId };
		for (const [index, target] of record.targets.entries()) {
			need(saveTarget(manager.getTarget(index), target, mesh.name, saving));
		}
		return toFileText(record);
	});
}

async function saveTarget(target: MorphTarget, record: PlainRecord, meshName: string, saving: SceneSaving): Promise<void> {
	const name = saving.getName("morphTargets", `${target.id}.korvalebinarymeshdata`);
	saving.savedFiles.add(name);
	record.uniqueId = target.uniqueId;
	record.delayLoadingFile = `${saving.relativeScenePath}/${name}`;
	const getBytes = extractBinaryMorphTarget(record, target);

	const { data } = saving.files;
	const version = String(target.version);
	const stored = data.get(target);
	if (stored?.name !== name || stored.version !== version || !saving.isStored(name)) {
		const failure = `Failed to write morph target binary geometry for mesh ${meshName}`;
		await saving.saveData(name, failure, getBytes, () => data.set(target, { name, version }));
	}
}
