import type { InternalTexture, Node, ObjectLists, PlainRecord, Scene } from "korvale";
import { applyClusterSettings } from "korvale-editor-tools";
import type { EditorWindow } from "../../editor/editor-window.ts";
import { rememberMissingElements, rememberMissingReference } from "../../kinds/files/missing-references.ts";
import { isAbstractMesh, isCollisionMesh, isMesh } from "../../tools/guards/nodes.ts";
import { isCubeTexture, isHDRCubeTexture, isTexture } from "../../tools/guards/texture.ts";
import { getDecalSource, hangOnLink, isDecal } from "../../tools/mesh/decal.ts";
import { reasonOf } from "../../tools/reason.ts";
import { byAge, findOwn, listOwn, listRootNodes, listShown } from "../../tools/scene/contents.ts";
import { enumerate } from "../report-external-changes.ts";
import { findObjects } from "../save/orphaned-files.ts";
import { isMergedDecalFile, isObjectFile } from "../scene-folder.ts";
import type { SceneReader } from "./scene-reader.ts";

// Steps of a load that need the objects of all kinds.

/**
 * Puts every node under its parent, in the order in which they were created. Missing parents are remembered, so that their
 * children find them again once they return.
 */
export function resolveParents(editor: EditorWindow, { lists, waitingParents }: SceneReader): void {
	const nodes = new Map<number, Node>();
	for (const node of [...lists.transformNodes, ...lists.meshes, ...lists.lights, ...lists.cameras]) {
		if (!nodes.has(node.uniqueId)) {
			nodes.set(node.uniqueId, node);
		}
	}
	for (const [node, parentId] of [...waitingParents].sort(([a], [b]) => byAge(a, b))) {
		const parent = nodes.get(parentId);
		if (parent) {
			waitingParents.delete(node);
			try {
				node.parent = parent;
			} catch (error) {
				editor.layout.console.error(`"${node.name}" can't be placed in the scene: ${reasonOf(error)}`);
			}
		} else {
			rememberMissingReference(node, (record) => {
				if (!node.parent) {
					record.metadata = { ...record.metadata, parentId };
				}
			});
		}
	}
}

/** After a merge, objects can lack their parent, because another user has removed it. Their positions are relative to that parent. */
export function reportLostParents(editor: EditorWindow, { waitingParents }: SceneReader): void {
	const orphans = [...waitingParents.keys()].filter((node) => !node.parent && !node.isDisposed());
	if (orphans.length > 0) {
		const names = enumerate(orphans.map(({ name }) => ({ words: name })));
		editor.layout.console.log(`The parents of these objects are gone, so they are at the top of the scene and may have moved: ${names}`);
	}
}

/** Programs that synchronize folders leave both versions of a file there after a conflict: one object would hide the other. */
export function reportCopies({ layout: { console } }: EditorWindow, { copied }: SceneReader): void {
	if (copied.length > 0) {
		console.warn(`The files of these objects were copied, so they are there twice. Remove what you don't need: ${enumerate(copied)}`);
	}
}

/**
 * In older files, a decal on a linked mesh is a child of that mesh, which gets a new id at each load. This makes the decal a
 * child of the link, unless it was moved by hand.
 */
export function hangDecalsOnLinks({ waitingParents }: SceneReader): void {
	for (const decal of waitingParents.keys()) {
		if (isMesh(decal) && isDecal(decal) && decal.position.lengthSquared() === 0) {
			const source = getDecalSource(decal);
			if (source) {
				hangOnLink(decal, source);
			}
		}
	}
}

/**
 * Sorts objects by their creation. The light container and the editor's camera, which are created for each window, come first. The
 * order also matters for rendering: only the first lights reach a surface, and a game starts with the first camera unless one is
 * chosen. Of particles at the same place, later ones cover earlier ones. Meshes stay in the order of reading: iterating over
 * thousands of them takes half the time while they are adjacent in memory.
 */
export function sortByAge(editor: EditorWindow, scene: Scene): void {
	const { clusteredLightContainer, camera } = editor.layout.preview;
	const isUsers = (object: unknown) => Number(object !== clusteredLightContainer && object !== camera);
	const lists = (["transformNodes", "lights", "cameras", "particleSystems"] as const).map((name) => listShown(scene, name));
	for (const list of [listRootNodes(scene), ...lists] as { uniqueId: number }[][]) {
		list.sort((a, b) => isUsers(a) - isUsers(b) || byAge(a, b));
	}
}

/** Gives the lights that the viewport draws all at once to their container, and the container its settings. */
export function fillClusteredLights(editor: EditorWindow, scene: Scene, settings: PlainRecord | undefined): void {
	const container = editor.layout.preview.clusteredLightContainer;
	if (!container || !settings) {
		return;
	}
	for (const id of settings.lights ?? []) {
		const light = findOwn(scene, "lights", "id", id);
		if (light) {
			container.addLight(light);
		}
	}
	const held = new Set(container.lights.map((light) => light.id));
	rememberMissingElements<string>(
		container,
		settings.lights,
		(id) => held.has(id),
		(record) => record.lights,
	);
	applyClusterSettings(container, settings);
}

/** Textures are identified by their path in the project, even if they show a compressed copy. */
export function nameTextures({ textures }: ObjectLists): void {
	for (const texture of textures) {
		if (isTexture(texture) || isCubeTexture(texture) || isHDRCubeTexture(texture)) {
			texture.url = texture.name;
		}
	}
}

/** Textures load after the materials that use them. Each missing image is reported once, however many textures show it. */
export function reportFailedTextures(scene: Scene, onFailure: (reason: string) => void): void {
	const told = new Set<string>();
	const tell = ({ error }: InternalTexture) => {
		if (error && !scene.isDisposed && !told.has(error)) {
			told.add(error);
			onFailure(error);
		}
	};
	for (const internalTexture of new Set(listShown(scene, "textures").map(({ internalTexture }) => internalTexture))) {
		if (internalTexture?.isReady || internalTexture?.error) {
			tell(internalTexture);
		} else {
			internalTexture?.onLoadedObservable.addOnce(tell);
		}
	}
}

/** Bones and morph targets can make a mesh larger than its geometry. */
export async function refreshBounds({ lists, yielder }: SceneReader): Promise<void> {
	for (const mesh of [...lists.meshes]) {
		await yielder.yieldIfDue();
		if (isAbstractMesh(mesh) || isCollisionMesh(mesh)) {
			mesh.refreshBoundingInfo({ applySkeleton: true, applyMorph: true });
		}
	}
}

/** Tells later saves which files this scene owns, and which they must leave alone. */
export async function rememberFiles(scene: Scene, { claimed, files, scenePath }: SceneReader): Promise<void> {
	const usedSkeletons = new Set(listOwn(scene, "meshes").map((mesh) => mesh.skeleton));
	for (const skeleton of listOwn(scene, "skeletons")) {
		if (!usedSkeletons.has(skeleton)) {
			claimed.delete(`skeletons/${skeleton.id}.json`);
		}
	}
	for (const name of claimed) {
		files.own.add(name);
	}
	const others = [...(files.seen?.keys() ?? [])].filter((name) => !claimed.has(name) && !isMergedDecalFile(name));
	const isUnknownObject = await findObjects(
		scenePath,
		others.filter((name) => !isObjectFile(name)),
	);
	// A file without an object may belong to one that is damaged, that is only missing for now, or that only a newer editor knows.
	for (const name of others) {
		if (isObjectFile(name) || isUnknownObject(name)) {
			files.kept.add(name);
		}
	}
}
