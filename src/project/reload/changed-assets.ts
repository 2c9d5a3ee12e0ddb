import type { PlainRecord, Scene } from "korvale";
import { AdvancedDynamicTexture } from "korvale-gui";
import type { EditorWindow } from "../../editor/editor-window.ts";
import { isNodeParticleSystemSetMesh } from "../../tools/guards/particles.ts";
import { reasonOf } from "../../tools/reason.ts";
import { listShown } from "../../tools/scene/contents.ts";
import { onEditedObservable } from "../../tools/undoredo.ts";
import { findStoredMaterials } from "../material-files.ts";
import { findMovedPaths } from "../moves/asset-moves.ts";
import type { MovedPath } from "../moves/rewrite/replace-paths.ts";
import { readAssets } from "../read-assets.ts";
import { getSceneFiles } from "../scene-files.ts";
import { reloadGuiTexture } from "./gui.ts";
import { followMaterialFiles } from "./material.ts";
import { reloadNodeParticleSystemSets } from "./particle-sets.ts";
import { reloadChangedLinks } from "./scene-links.ts";

// A pull or another program can change assets while the scene that uses them is open.

interface ShownAsset {
	/** The object that shows it. */
	object: object;
	name: unknown;
	content: unknown;
}

interface FollowedAsset {
	extension: string;
	/** The key in the file that identifies the asset. */
	key: "id" | "uniqueId";
	listShown(scene: Scene): ShownAsset[];
	getContent(record: PlainRecord): unknown;
	/** Returns how many objects show the new version. */
	reload(editor: EditorWindow, record: PlainRecord): number | Promise<number>;
}

/** Assets that can't be edited in the scene, so it always shows the content of their files. */
const followed: FollowedAsset[] = [
	{
		extension: ".gui",
		key: "uniqueId",
		listShown: (scene) =>
			listShown(scene, "textures")
				.filter((texture) => texture instanceof AdvancedDynamicTexture)
				.map((gui) => ({ object: gui, name: gui.uniqueId, content: gui.serializeContent() })),
		getContent: ({ content }) => content,
		reload: reloadGuiTexture,
	},
	{
		extension: ".npss",
		key: "id",
		listShown: (scene) =>
			listShown(scene, "meshes")
				.filter(isNodeParticleSystemSetMesh)
				.map((mesh) => ({ object: mesh, name: mesh.nodeParticleSystemSet?.id, content: mesh.nodeParticleSystemSet?.serialize().blocks })),
		getContent: ({ blocks }) => blocks,
		reload: reloadNodeParticleSystemSets,
	},
];

/**
 * The content of the file, and that of the object which was reloaded from it. They can differ, since files of older versions lack
 * values, and must not be reloaded with each save.
 */
const reloaded = new WeakMap<object, string>();

const pair = (present: string, { content }: ShownAsset) => `${present}\n${JSON.stringify(content)}`;

/**
 * Updates linked scenes, materials, GUIs and effects in the open scene after others have changed their files. Materials that were
 * edited here stay.
 */
export async function reloadChangedAssets(editor: EditorWindow, projectFolder: string): Promise<void> {
	let count = await reloadChangedLinks(editor);
	const { scene } = editor.layout.preview;
	if (!scene) {
		return;
	}
	const moves = await findMovedPaths(projectFolder);
	if (getSceneFiles(scene).materials.size > 0) {
		count += followMaterialFiles(editor, scene, await findStoredMaterials(projectFolder, moves));
	}
	for (const kind of followed) {
		count += await followFiles(editor, scene, kind, projectFolder, moves);
	}
	if (count > 0) {
		onEditedObservable.notify({ isShown: false, isFromElsewhere: true });
	}
}

async function followFiles(
	editor: EditorWindow,
	scene: Scene,
	{ extension, key, listShown, getContent, reload }: FollowedAsset,
	projectFolder: string,
	moves: MovedPath[],
): Promise<number> {
	let count = 0;
	const shown = listShown(scene);
	const assets = shown.length > 0 ? [...(await readAssets(projectFolder, extension, moves))] : [];
	const readable = assets.filter((asset): asset is [string, PlainRecord] => !(asset[1] instanceof Error));
	for (const [path, record] of readable) {
		const present = JSON.stringify(getContent(record));
		const isOfFile = ({ name }: ShownAsset) => name === record[key];
		const isBehind = shown
			.filter(isOfFile)
			.some((asset) => JSON.stringify(asset.content) !== present && reloaded.get(asset.object) !== pair(present, asset));
		// If several files have the same id, it isn't clear which one the scene uses.
		if (!isBehind || readable.filter(([, other]) => other[key] === record[key]).length > 1) {
			continue;
		}
		try {
			count += await reload(editor, record);
			for (const asset of listShown(scene).filter(isOfFile)) {
				reloaded.set(asset.object, pair(present, asset));
			}
		} catch (error) {
			editor.layout.console.warn(`"assets/${path}" has changed, but can't be shown, so its previous version stays: ${reasonOf(error)}`);
		}
	}
	return count;
}
