/*
 * Reads the saved morph target managers one by one, fills in the vertex data that lies in separate
 * files, and attaches each manager to the mesh that its record names. The meshes must already be
 * in the scene. A file that fails is reported, and the others still load.
 */
import { paths } from "desktop-shell/page";
import { type AbstractMesh, MorphTargetManager, type PlainRecord, ReadBinaryMorphTarget } from "korvale";
import { reportFailedFile, type SceneReader, type SceneReaderOptions } from "./options.ts";
import { readFiles } from "./read-files.ts";
import { isVisibleName, parseRecord } from "./read-objects.ts";
import { SceneMark } from "./scene-mark.ts";

/** Reads the shapes that meshes can take, and gives them to their meshes. */
export const loadMorphTargetManagers: SceneReader = async (editor, names, scene, options) => {
	const entries = names.filter(isVisibleName);
	const meshes = new Map(scene.meshes.map((mesh) => [mesh.id, mesh]));
	let index = 0;
	for await (const { content } of readFiles(entries.map((entry) => paths.join(options.scenePath, "morphTargetManagers", entry)))) {
		const name = `morphTargetManagers/${entries[index++]}`;
		// Set before anything is created, so that a failure removes just what this file has added
		// to the scene.
		const mark = new SceneMark(scene);
		try {
			const record = parseRecord(name, content, options);
			const mesh = meshes.get(record.meshId);
			if (mesh) {
				// Must come before the manager is parsed, since the data is read into the record
				// from which it is made.
				const dataNames = await readTargets(record, options);
				const manager = attachManager(mesh, record);
				for (const [place, dataName] of dataNames) {
					const target = manager.getTarget(place);
					options.files.data.set(target, { name: dataName, version: String(target.version) });
					options.claimed.add(dataName);
				}
				// Reached only when the manager hangs on its mesh. A record whose mesh isn't there
				// is passed over without a claim.
				options.claimed.add(name);
			}
		} catch (error) {
			mark.disposeNewer();
			reportFailedFile(editor, "morph target manager", name, error, options);
		}
		options.progress.step(options.progressStep);
		await options.breath.take();
	}
};

/** Answers the data file of each target. Only their names count: the scene folder may have been moved. */
async function readTargets(record: PlainRecord, { scenePath }: SceneReaderOptions): Promise<Map<number, string>> {
	const names = new Map<number, string>();
	for (const [place, target] of ((record.targets ?? []) as PlainRecord[]).entries()) {
		if (target.delayLoadingFile) {
			names.set(place, `morphTargets/${paths.basename(target.delayLoadingFile)}`);
		}
	}
	// Targets without a data file are left out, so the order of reading differs from the places.
	// If only targets 0 and 2 have files, the second content belongs to target 2.
	const places = [...names.keys()];
	let index = 0;
	for await (const { content } of readFiles([...names.values()].map((name) => paths.join(scenePath, name)))) {
		if (content instanceof Error) {
			// One unreadable data file fails the whole manager, before anything is attached to the
			// mesh.
			throw content;
		}
		ReadBinaryMorphTarget(content, record.targets[places[index++]!]);
	}
	return names;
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
