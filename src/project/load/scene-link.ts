import { paths } from "desktop-shell/page";
import { AssetContainer, listNames, type Material } from "korvale";
import { toast } from "sonner";
import type { EditorWindow } from "../../editor/editor-window.ts";
import { CollisionMesh } from "../../kinds/mesh/collision-mesh.ts";
import { SceneLinkNode } from "../../kinds/scene-link/scene-link-node.ts";
import { noteShadowless } from "../../tools/light/casters.ts";
import { giveNewIds } from "../../tools/new-ids.ts";
import { projectConfiguration } from "../../tools/project-configuration.ts";
import { reasonOf } from "../../tools/reason.ts";
import { getOwner, giveToLink } from "../../tools/scene/contents.ts";
import { separateLinkedIdentities } from "../identities.ts";
import { followMaterialFiles } from "../reload/material.ts";
import { noteMaterialFiles } from "../reload/material-copies.ts";
import { checkScenePath } from "../scene-folder.ts";
import { withSceneLock } from "../scene-lock.ts";
import { dropLeftOut } from "./drop-left-out.ts";
import { hangDecalsOnLinks, refreshBounds } from "./finish.ts";
import { followLinks } from "./follow-links.ts";
import { readObjects } from "./objects.ts";
import { noteOutdated } from "./outdated-links.ts";
import { SceneClosedError, SceneReader } from "./scene-reader.ts";

// A link shows the scene folder that it names, as that was saved last. Each copy is read on its own, so that a scene can be
// linked many times, also into itself.

/** Names of the scene folders that are being read, one in the other. */
type Chain = readonly string[];

const noProgress = { step() {}, setName() {} };

/** What each link is getting. Of several reads of one link only the last counts. */
const coming = new WeakMap<SceneLinkNode, object>();

/** Links a scene folder of the open project into the scene. Nothing stays of a link whose scene can't be read. */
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
	await followLinks(link.getScene());
	void graph.refresh();
	inspector.setEditedObject(link);
	return link;
}

/** Shows the linked scenes of a scene that was just read. One that can't be read costs only itself, and its link stays. */
export async function showLinkedScenes(editor: EditorWindow, reader: SceneReader, chain: Chain): Promise<void> {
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
			await showScene(editor, link, chain);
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

/** The scenes within which the link stands, as the next opening will find them. */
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

/** One for all collision meshes of the window, whichever scene brought the first of them. */
function shareDebugMaterial({ materials, scene }: AssetContainer): void {
	// Null is in no list.
	const index = materials.indexOf(CollisionMesh._debugMaterial as Material);
	if (index >= 0) {
		scene.addMaterial(materials.splice(index, 1)[0]!);
	}
}

/** Reads the scene of a link, and then shows it in place of what the link has shown. `followLinks` has to come after it. */
export async function showScene(editor: EditorWindow, link: SceneLinkNode, chain: Chain): Promise<void> {
	const reading = {};
	coming.set(link, reading);
	const scene = link.getScene();
	const projectFolder = paths.dirname(projectConfiguration.path!); // links are only read for an open project
	const name = link.relativePath;
	if (!name) {
		return; // it was never given a scene
	}
	const scenePath = paths.join(projectFolder, name);
	await checkScenePath(projectFolder, scenePath);

	const content = new AssetContainer(scene);
	const reader = new SceneReader(editor, scene, projectFolder, scenePath, noProgress, content);
	try {
		const { clusteredLight } = await withSceneLock(scenePath, () => readObjects(editor, reader));
		await refreshBounds(reader);
		const isAway = !link._isInScene;
		if (isAway) {
			noteOutdated(link); // what it got now would stand in the scene without it
		}
		if (isAway || coming.get(link) !== reading) {
			content.dispose();
			return;
		}
		shareDebugMaterial(content);
		const shadows = content.lights.flatMap((light) => [...(light.getShadowGenerators()?.values() ?? [])]);
		giveToLink([...reader.created, ...listNames.flatMap((list): object[] => content[list]), ...shadows], link);
		// The settings name them by the ids that they are about to lose.
		const clustered = content.lights.filter(({ id }) => clusteredLight?.lights?.includes(id));
		const changed = noteMaterialFiles(content, reader.materials);
		noteShadowless(content);
		link.show(null);
		separateLinkedIdentities(scene, link, content);
		link.show(content);
		dropLeftOut(link, content);
		for (const light of clustered.filter((light) => !light.isDisposed())) {
			editor.layout.preview.clusteredLightContainer?.addLight(light);
		}
		followMaterialFiles(editor, scene, changed, reader.moves);
	} catch (error) {
		content.dispose();
		throw error;
	}
	if (reader.hasFailures) {
		toast.warning(`Not everything in ${paths.basename(name)} could be loaded. See the console.`);
	}
	await showLinkedScenes(editor, reader, [...chain, name]);
}
