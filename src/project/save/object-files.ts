import type { AnimationGroup, Light, MorphTargetManager, PlainRecord, Scene } from "korvale";
import type { EditorWindow } from "../../editor/editor-window.ts";
import { isClusteredLightContainer, isEditorCamera, isTransformNode } from "../../tools/guards/nodes.ts";
import { isNodeVisibleInGraph } from "../../tools/node/metadata.ts";
import { extractBinaryMorphTarget } from "../binary-geometry.ts";
import { restoreMissingReferences } from "../missing-references.ts";
import type { SceneSubfolder } from "../scene-folder.ts";
import { serializeNode, toFileText } from "./records.ts";
import type { SceneWriter } from "./scene-writer.ts";

/** One file that an object of the scene needs. */
interface ObjectFile {
	folder: SceneSubfolder;
	entry: string;
	/** Said when it can't be written. */
	failure: string;
	getText(need: (data: Promise<void>) => void): string;
}

type FindFiles = (editor: EditorWindow, scene: Scene, writer: SceneWriter) => Generator<ObjectFile>;

function* findSkeletons(_editor: EditorWindow, scene: Scene): Generator<ObjectFile> {
	const used = new Set(scene.meshes.map((mesh) => mesh.skeleton));
	for (const skeleton of scene.skeletons.filter((skeleton) => used.has(skeleton))) {
		yield {
			folder: "skeletons",
			entry: `${skeleton.id}.json`,
			failure: `Failed to write skeleton ${skeleton.name}`,
			getText: () => toFileText(skeleton.serialize()),
		};
	}
}

function* findMorphTargetManagers(_editor: EditorWindow, scene: Scene, writer: SceneWriter): Generator<ObjectFile> {
	for (const mesh of scene.meshes) {
		const manager = mesh.isAnInstance ? null : mesh.morphTargetManager;
		if (manager && isNodeVisibleInGraph(mesh)) {
			yield {
				folder: "morphTargetManagers",
				entry: `${mesh.id}.json`,
				failure: `Failed to write morph target manager for mesh ${mesh.name}`,
				getText(need) {
					const record: PlainRecord = { ...manager.serialize(false), meshId: mesh.id, uniqueId: manager.uniqueId };
					for (const [index, target] of record.targets.entries()) {
						need(saveMorphTarget(manager, index, target, mesh.name, writer));
					}
					return toFileText(record);
				},
			};
		}
	}
}

async function saveMorphTarget(
	manager: MorphTargetManager,
	index: number,
	record: PlainRecord,
	meshName: string,
	writer: SceneWriter,
): Promise<void> {
	const target = manager.getTarget(index);
	const name = writer.getName("morphTargets", `${target.id}.korvalebinarymeshdata`);
	writer.savedFiles.add(name);
	record.uniqueId = target.uniqueId;
	record.delayLoadingFile = `${writer.relativeScenePath}/${name}`;
	const getBytes = extractBinaryMorphTarget(record, target);

	const { data } = writer.files;
	const version = String(target.version);
	const stored = data.get(target);
	if (stored?.name !== name || stored.version !== version || !writer.isStored(name)) {
		const failure = `Failed to write morph target binary geometry for mesh ${meshName}`;
		await writer.saveData(name, failure, getBytes, () => data.set(target, { name, version }));
	}
}

function* findTransformNodes(_editor: EditorWindow, scene: Scene): Generator<ObjectFile> {
	for (const node of scene.transformNodes.filter(isTransformNode)) {
		yield {
			folder: "nodes",
			entry: `${node.id}.json`,
			failure: `Failed to write transform node ${node.name}`,
			getText: () => toFileText(serializeNode(node)),
		};
	}
}

/** Those that are drawn all at once stand in no list of the scene. */
function getAllLights(editor: EditorWindow, scene: Scene): Light[] {
	const isContainer = (light: Light): boolean => isClusteredLightContainer(light);
	return [...scene.lights, ...(editor.layout.preview.clusteredLightContainer?.lights ?? [])].filter((light) => !isContainer(light));
}

function* findLights(editor: EditorWindow, scene: Scene): Generator<ObjectFile> {
	for (const light of getAllLights(editor, scene)) {
		yield {
			folder: "lights",
			entry: `${light.id}.json`,
			failure: `Failed to write light ${light.name}`,
			getText: () => toFileText(serializeNode(light)),
		};
		for (const generator of light.getShadowGenerators()?.values() ?? []) {
			yield {
				folder: "shadowGenerators",
				entry: `${generator.id}.json`,
				failure: `Failed to write shadow generator for light ${light.name}`,
				getText() {
					const record = generator.serialize();
					restoreMissingReferences(generator, record);
					return toFileText(record);
				},
			};
		}
	}
}

function* findCameras(_editor: EditorWindow, scene: Scene): Generator<ObjectFile> {
	for (const camera of scene.cameras) {
		const isTool: boolean = isEditorCamera(camera);
		if (!isTool) {
			yield {
				folder: "cameras",
				entry: `${camera.id}.json`,
				failure: `Failed to write camera ${camera.name}`,
				getText: () => toFileText(serializeNode(camera)),
			};
		}
	}
}

/** Groups may have equal names; the number keeps their files apart. */
function getAnimationGroupEntry({ name, uniqueId }: AnimationGroup): string {
	// biome-ignore lint/suspicious/noControlCharactersInRegex: no file system takes them
	const safeName = name.replace(/[\u0000-\u001f<>:"/\\|?*]/g, "_").replace(/^\.+/, "_");
	// File systems count bytes. Half a character would come back as another one, and the file would not be known again.
	const bytes = new Uint8Array(200);
	const { written } = new TextEncoder().encodeInto(safeName.slice(0, 100), bytes);
	return `${new TextDecoder().decode(bytes.subarray(0, written))}_${uniqueId}.json`;
}

function* findAnimationGroups(_editor: EditorWindow, scene: Scene): Generator<ObjectFile> {
	for (const group of scene.animationGroups) {
		yield {
			folder: "animationGroups",
			entry: getAnimationGroupEntry(group),
			failure: `Failed to write animation group ${group.name}`,
			getText() {
				const record = group.serialize();
				record.uniqueId = group.uniqueId;
				if (group.doNotSerialize) {
					record.doNotSerialize = true;
				}
				restoreMissingReferences(group, record);
				return JSON.stringify(record);
			},
		};
	}
}

/** In this order; meshes come before. */
const kinds: FindFiles[] = [findSkeletons, findMorphTargetManagers, findTransformNodes, findLights, findCameras, findAnimationGroups];

export async function saveObjects(editor: EditorWindow, scene: Scene, writer: SceneWriter, onSaved: () => void): Promise<void> {
	for (const findFiles of kinds) {
		for (const { folder, entry, failure, getText } of findFiles(editor, scene, writer)) {
			await writer.save(folder, entry, failure, getText);
			onSaved();
		}
	}
}
