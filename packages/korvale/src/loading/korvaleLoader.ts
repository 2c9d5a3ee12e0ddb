// The engine's own format: a scene as JSON, as written by `SceneSerializer`, with its geometry in the same file or in separate
// ones.

import { AnimationTargets } from "../animations/animationGroup.ts";
import { restoreSharedKeys } from "../animations/sharedKeys.ts";
import { CascadedShadowGenerator } from "../lights/cascadedShadowGenerator.ts";
import { ShadowGenerator } from "../lights/shadowGenerator.ts";
import { whenGeometryLoaded } from "../meshes/delayedGeometry.ts";
import { Mesh } from "../meshes/mesh.ts";
import { linkLevelsOfDetail } from "../meshes/meshRecord.ts";
import { GetBuiltInClass } from "../misc/otherPages.ts";
import type { PlainRecord } from "../misc/plainRecord.ts";
import { TellProblem } from "../misc/problems.ts";
import { GetClass } from "../misc/registries.ts";
import type { AssetContainer } from "../scene/assetContainer.ts";
import { type ListName, type ListRow, listNames, listRows } from "../scene/objectLists.ts";
import type { Scene } from "../scene/scene.ts";
import { linkParents } from "./nodeLinks.ts";
import { SceneLoader } from "./sceneLoader.ts";
import { BuildInContainer, listResults, type SceneLoaderPlugin, type SceneLoadResultLists } from "./sceneLoaderPlugin.ts";
import { applySceneValues } from "./sceneValues.ts";

/**
 * `Parse` is optional because a class can be registered without it; such a class counts like one
 * that wasn't found.
 */
type ParsedClass = { Parse?(record: PlainRecord, scene: Scene, rootUrl: string, targets: AnimationTargets): unknown } | undefined;

/** The class that the record names, or the one of the list. */
function buildObject(name: ListName, record: PlainRecord, scene: Scene, rootUrl: string, targets: AnimationTargets): void {
	// `customType` is used as it stands, while `className` and then `type` get the prefix: a
	// record with the `className` "Flock" leads to "KORVALE.Flock".
	const own = GetClass(record.customType ?? `KORVALE.${record.className ?? record.type}`) as ParsedClass;
	const type = own?.Parse ? own : (GetClass(`KORVALE.${listRows[name].object}`) as ParsedClass);
	if (type?.Parse) {
		// The result isn't needed: objects are collected by the scene or the open container as
		// they are created.
		type.Parse(record, scene, rootUrl, targets);
	} else {
		// The rest of the scene can still be used without it.
		TellProblem("warn", `"${record.name ?? ""}" in "${name}" was skipped: its kind is not supported.`);
	}
}

/**
 * Builds in the order of `listNames`, whatever the order in the file. One `AnimationTargets`
 * serves all objects of a call. Missing lists and null entries are passed over.
 */
function buildLists(record: PlainRecord, scene: Scene, rootUrl: string, isWanted: (row: ListRow) => boolean): void {
	const targets = new AnimationTargets(scene);
	for (const name of listNames) {
		if (isWanted(listRows[name])) {
			for (const entry of (name === "geometries" ? record.geometries?.vertexData : record[name]) ?? []) {
				if (entry) {
					buildObject(name, entry, scene, rootUrl, targets);
				}
			}
		}
	}
}

function buildScene(record: PlainRecord, scene: Scene, rootUrl: string): AssetContainer {
	return BuildInContainer(scene, (container) => {
		// Lists of the scene itself are left to `loadAsync`, which builds them once the objects
		// have been added.
		buildLists(record, scene, rootUrl, ({ isOfScene, isPartOfOthers }) => !isOfScene && !isPartOfOthers);
		// Generators refer to lights and meshes by id, so they come after the lists. A `className`
		// other than the cascaded one gives a plain generator.
		for (const entry of record.shadowGenerators ?? []) {
			(entry.className === "CascadedShadowGenerator" ? CascadedShadowGenerator : ShadowGenerator).Parse(entry, scene);
		}
		// A child can stand before its parent in the file, so links between nodes are made only
		// when all of them exist.
		linkParents(container);
		linkLevelsOfDetail(container.meshes);
		for (const skeleton of container.skeletons) {
			skeleton._linkLateJoints();
		}
	});
}

/** Removes the meshes that weren't requested, and everything that only they use. */
function pickMeshes(record: PlainRecord, names: string | string[] | null): PlainRecord {
	// Null, an empty string and an empty array all mean the whole record.
	if (!names || names.length === 0) {
		return record;
	}
	const wanted = new Set(Array.isArray(names) ? names : [names]);
	// A name can match several meshes, and all of them are taken. Parents aren't added: if one is
	// left out, `linkParents` keeps the reference waiting on the child.
	const meshes: PlainRecord[] = (record.meshes ?? []).filter((mesh: PlainRecord) => wanted.has(mesh.name) || wanted.has(mesh.id));
	const uses = (key: string) => new Set(meshes.map((mesh) => mesh[key]));
	const [geometryIds, materialIds, skeletonIds, managerIds] = ["geometryId", "materialId", "skeletonId", "morphTargetManagerId"].map(
		uses,
	) as [Set<string>, Set<string>, Set<string>, Set<unknown>];
	const multiMaterials: PlainRecord[] = (record.multiMaterials ?? []).filter(({ id }: PlainRecord) => materialIds.has(id));
	// Has to run before `materials` is filtered below. If a mesh uses the multi-material "m" with
	// the parts "a" and "b", the set grows from "m" to "m", "a" and "b", and both parts are kept.
	for (const id of multiMaterials.flatMap(({ materials }) => materials ?? [])) {
		materialIds.add(id);
	}
	// Lists that aren't named here, such as lights, cameras and shadow generators, are dropped.
	// The given record itself stays as it is.
	return {
		meshes,
		multiMaterials,
		materials: (record.materials ?? []).filter(({ id }: PlainRecord) => materialIds.has(id)),
		skeletons: (record.skeletons ?? []).filter(({ id }: PlainRecord) => skeletonIds.has(id)),
		morphTargetManagers: (record.morphTargetManagers ?? []).filter(({ uniqueId }: PlainRecord) => managerIds.has(uniqueId)),
		geometries: { vertexData: (record.geometries?.vertexData ?? []).filter(({ id }: PlainRecord) => geometryIds.has(id)) },
	};
}

/**
 * With `ForceFullSceneLoadingForIncremental`, resolves only when all geometry is loaded. If a part of it fails, everything is
 * removed again.
 */
async function whenComplete(container: AssetContainer): Promise<void> {
	if (!SceneLoader.ForceFullSceneLoadingForIncremental) {
		return;
	}
	try {
		await Promise.all(container.meshes.map(whenGeometryLoaded));
		// The scene can be disposed during the wait. Throwing inside the `try` makes the container
		// go the same way as after a failed load.
		if (container.scene.isDisposed) {
			throw new Error("The scene was disposed.");
		}
	} catch (error) {
		container.dispose();
		throw error;
	}
}

/** Objects keep the ids from the record. */
async function importRecord(record: PlainRecord, scene: Scene, rootUrl: string): Promise<SceneLoadResultLists> {
	// Objects are added to the scene only after the wait, so a failure there leaves none of them
	// behind in it.
	const container = buildScene(record, scene, rootUrl);
	await whenComplete(container);
	container.addAllToScene();
	return listResults(container);
}

/** Callers can also pass an already parsed record. */
function readRecord(data: ArrayBuffer | string | PlainRecord, fileName = ""): PlainRecord {
	let record: unknown = data;
	try {
		// Compares the class by name, since `instanceof` would miss a buffer that was created in
		// another window.
		if (typeof data === "string" || GetBuiltInClass(data) === "ArrayBuffer") {
			record = JSON.parse(typeof data === "string" ? data : new TextDecoder().decode(data as ArrayBuffer));
		}
	} catch (error) {
		throw new Error(`"${fileName}" is not valid JSON`, { cause: error });
	}
	// Texts such as `null`, `5` or `[]` are valid JSON but can't be a scene.
	if (typeof record !== "object" || record === null || Array.isArray(record)) {
		throw new Error(`"${fileName}" holds no scene`);
	}
	// Works on the record in place, so a record passed in by the caller is changed too. It runs
	// before `pickMeshes` takes lists out of it.
	restoreSharedKeys(record);
	return record;
}

/**
 * The three ways in share `readRecord` and `buildScene`. Importing can pick meshes and adds them
 * to the scene, loading also applies the scene's own values, and the container variant adds
 * nothing.
 */
const plugin: SceneLoaderPlugin = {
	name: "korvale",
	extensions: { ".korvale": { isBinary: false } },

	importMeshAsync: async (names, scene, data, rootUrl, _onProgress, fileName) =>
		importRecord(pickMeshes(readRecord(data, fileName), names), scene, rootUrl),

	async loadAsync(scene, data, rootUrl, _onProgress, fileName) {
		const record = readRecord(data, fileName);
		await importRecord(record, scene, rootUrl);
		// Applied after the import, when objects that the values may name are in the scene.
		applySceneValues(scene, record, rootUrl);
		for (const mesh of scene.meshes) {
			if (mesh instanceof Mesh && mesh._waitingFreezeWorldMatrix) {
				// Freezing waits until the parents are linked, as the matrix would otherwise be
				// fixed without them. The mark is cleared so that a later load into the same scene
				// doesn't freeze the mesh again.
				mesh._waitingFreezeWorldMatrix = false;
				mesh.freezeWorldMatrix();
			}
		}
		buildLists(record, scene, rootUrl, ({ isOfScene }) => isOfScene === true);
	},

	async loadAssetContainerAsync(scene, data, rootUrl, _onProgress, fileName) {
		// The caller decides when the objects enter the scene, and owns the container from here
		// on.
		const container = buildScene(readRecord(data, fileName), scene, rootUrl);
		await whenComplete(container);
		return container;
	},
};

// Runs when the module is imported, which is why `index.ts` imports it without taking a name from
// it.
SceneLoader.RegisterPlugin(plugin);
