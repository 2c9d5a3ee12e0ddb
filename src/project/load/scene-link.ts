import { files, paths } from "desktop-shell/page";
import { AssetContainer, listNames, type Material } from "korvale";
import type { EditorWindow } from "../../editor/editor-window.ts";
import { CollisionMesh } from "../../kinds/mesh/collision-mesh.ts";
import { SceneLinkNode } from "../../kinds/scene-link/scene-link-node.ts";
import { onAssetsMovedObservable } from "../../tools/asset-broadcasts.ts";
import { noteShadowless } from "../../tools/light/casters.ts";
import { listen } from "../../tools/listen.ts";
import { giveNewIds } from "../../tools/new-ids.ts";
import { projectConfiguration } from "../../tools/project-configuration.ts";
import { reasonOf } from "../../tools/reason.ts";
import { getOwner, giveToLink } from "../../tools/scene/contents.ts";
import { toast } from "../../ui/toaster.tsx";
import { separateLinkedIdentities } from "../identities.ts";
import { findMovedPaths } from "../moves/asset-moves.ts";
import { followMaterialFiles } from "../reload/material.ts";
import { noteMaterialFiles } from "../reload/material-copies.ts";
import { checkScenePath, hasScene } from "../scene-folder.ts";
import { withSceneLock } from "../scene-lock.ts";
import { dropLeftOut } from "./drop-left-out.ts";
import { hangDecalsOnLinks, refreshBounds } from "./finish.ts";
import { followLinks } from "./follow-links.ts";
import { LinkedReads } from "./linked-reads.ts";
import { readObjects } from "./objects.ts";
import { noteFilesOfLink, noteOutdated } from "./outdated-links.ts";
import { SceneClosedError, SceneReader } from "./scene-reader.ts";

// A link shows the scene folder that it names, as that was saved last. Each copy has objects of its own, so that a scene can be
// linked many times, also into itself.

/** Paths of the scenes that are being read, each linked by the one before it. */
type Chain = readonly string[];

const noProgress = { step() {}, setName() {} };

/** The latest read of each link: the results of earlier ones are discarded. */
const coming = new WeakMap<SceneLinkNode, object>();

const missing = new WeakSet<SceneLinkNode>();

/** Whether the linked scene didn't exist when the link was last read. */
export const isMissing = (link: SceneLinkNode): boolean => missing.has(link);

/** Links a scene folder of the open project into the scene. If it can't be read, no link is left behind. */
export async function createSceneLink(editor: EditorWindow, absolutePath: string): Promise<SceneLinkNode | undefined> {
	const projectFile = projectConfiguration.path;
	const { preview, graph, inspector } = editor.layout;
	if (!projectFile || !preview.scene) {
		return undefined;
	}
	const link = giveNewIds(new SceneLinkNode(paths.basename(absolutePath), preview.scene));
	link._relativePath = paths.relative(paths.dirname(projectFile), absolutePath);
	try {
		await showScene(editor, link, getChain(editor, link));
	} catch (error) {
		link.dispose();
		throw error;
	}
	followLinks(link.getScene());
	void graph.refresh();
	inspector.setEditedObject(link);
	return link;
}

/** Shows the linked scenes of a scene that was just read. One that can't be read costs only itself, and its link stays. */
export async function showLinkedScenes(editor: EditorWindow, reader: SceneReader, chain: Chain, reads = new LinkedReads()): Promise<void> {
	const { console } = editor.layout;
	for (const link of reader.created) {
		if (!(link instanceof SceneLinkNode) || link.isDisposed()) {
			continue;
		}
		const name = link.relativePath ?? "";
		if (chain.includes(name)) {
			console.error(`Can't load scene "${name}": cycle references detected.`);
			continue;
		}
		reader.progress.setName(`Loading ${paths.basename(name)}`);
		try {
			await showScene(editor, link, chain, reads);
		} catch (error) {
			if (error instanceof SceneClosedError) {
				throw error;
			}
			reader.hasFailures = true;
			console.error(`Failed to load scene link "${link.name}": ${reasonOf(error)}`);
		}
	}
	hangDecalsOnLinks(reader);
}

/** Paths of the scenes that contain the link, from the outermost one on. */
export function getChain({ layout }: EditorWindow, link: SceneLinkNode): Chain {
	const chain: string[] = [];
	for (let owner = getOwner(link); owner; owner = getOwner(owner)) {
		chain.unshift(owner.relativePath ?? "");
	}
	const { loadedScenePath } = layout.preview;
	if (loadedScenePath) {
		chain.unshift(paths.relative(paths.dirname(projectConfiguration.path!), loadedScenePath)); // there are links only in a project
	}
	return chain;
}

/**
 * All collision meshes of a window share one material. The scene keeps it when a link was the first to create it, so that it
 * outlives the link.
 */
function shareDebugMaterial({ materials, scene }: AssetContainer): void {
	// Without such a material yet, this finds none.
	const index = materials.indexOf(CollisionMesh._debugMaterial as Material);
	if (index >= 0) {
		scene.addMaterial(materials.splice(index, 1)[0]!);
	}
}

/**
 * Reads the scene of a link, and then shows it in place of what the link has shown. `followLinks` has to come after it. `reads`: pass
 * the same for several links.
 */
export async function showScene(editor: EditorWindow, link: SceneLinkNode, chain: Chain, reads = new LinkedReads()): Promise<void> {
	const reading = {};
	coming.set(link, reading);
	const scene = link.getScene();
	const projectFolder = paths.dirname(projectConfiguration.path!); // links are only read for an open project
	const name = link.relativePath;
	if (!name) {
		return; // no scene was chosen for it yet
	}
	const scenePath = paths.join(projectFolder, name);
	const content = new AssetContainer(scene);
	const reader = new SceneReader(editor, scene, projectFolder, scenePath, noProgress, content, reads);
	let isOutrun = false;
	const stopListening = listen(onAssetsMovedObservable, () => {
		isOutrun = true;
	});
	try {
		await checkScenePath(projectFolder, scenePath);
		missing.delete(link);
		const { clusteredLight } = await withSceneLock(scenePath, () => readObjects(editor, reader));
		await refreshBounds(reader);
		const isAway = !link._isInScene;
		if (isAway) {
			noteOutdated(link); // the link was removed: showing the content now would add it to the scene all the same
		}
		if (isAway || coming.get(link) !== reading) {
			content.dispose();
			return;
		}
		shareDebugMaterial(content);
		const shadows = content.lights.flatMap((light) => [...(light.getShadowGenerators()?.values() ?? [])]);
		giveToLink([...reader.created, ...listNames.flatMap((list): object[] => content[list]), ...shadows], link);
		// The settings refer to these lights by their ids, which are about to change.
		const clustered = content.lights.filter(({ id }) => [clusteredLight?.lights].flat().includes(id));
		noteFilesOfLink(content, reader.files.seen!); // it was read from them
		noteMaterialFiles(content, reader.materials);
		noteShadowless(content);
		link.show(null);
		separateLinkedIdentities(scene, link, content);
		link.show(content);
		dropLeftOut(link, content);
		for (const light of clustered.filter((light) => !light.isDisposed())) {
			editor.layout.preview.clusteredLightContainer?.addLight(light);
			// The container that has turned them off together stays behind.
			if (clusteredLight.isEnabled === false) {
				light.setEnabled(false);
			}
		}
		followMaterialFiles(editor, scene, reader.materials);
	} catch (error) {
		content.dispose();
		const [, moved] = (await findMovedPaths(projectFolder)).find(([oldPath]) => oldPath === name) ?? [];
		if (!moved || !(await files.exists(paths.join(projectFolder, moved)))) {
			if (!(await hasScene(scenePath))) {
				missing.add(link);
			}
			throw error;
		}
		link._relativePath = moved; // this window hasn't been notified of the move yet
		isOutrun = true;
	} finally {
		stopListening();
	}
	if (isOutrun) {
		// Assets were moved during the load, so the objects may refer to old paths.
		return showScene(editor, link, chain);
	}
	if (reader.hasFailures) {
		toast.warning(`Not everything in ${paths.basename(name)} could be loaded. See the console.`, { id: name });
	}
	await showLinkedScenes(editor, reader, [...chain, name], reads);
}
