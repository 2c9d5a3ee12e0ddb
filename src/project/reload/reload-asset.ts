import { files, paths } from "desktop-shell/page";
import type { PlainRecord } from "korvale";
import { toast } from "sonner";
import type { EditorWindow } from "../../editor/editor-window.ts";
import { type MovedAssets, onOtherWindowsNews } from "../../tools/asset-news.ts";
import { onScenePictureSavedObservable } from "../../tools/observables.ts";
import { projectConfiguration } from "../../tools/project-configuration.ts";
import { reasonOf } from "../../tools/reason.ts";
import { onEditedObservable } from "../../tools/undoredo.ts";
import { forgetAssetsCache } from "../assets-cache.ts";
import { reloadSceneLinks } from "../load/scene-link.ts";
import { followInWindow } from "../moves/follow-in-window.ts";
import { reloadGuiTexture } from "./gui.ts";
import { followNodeMaterial, reloadMaterial } from "./material.ts";
import { reloadMeshes } from "./meshes.ts";
import { reloadNodeParticleSystemSets } from "./particle-sets.ts";
import { reloadTextures } from "./textures.ts";

/** Brings the objects up to date that were made from the file, and answers how many they were. */
type Reload = (editor: EditorWindow, absolutePath: string) => Promise<number>;

const withContent =
	(reload: (editor: EditorWindow, data: PlainRecord) => number | Promise<number>): Reload =>
	async (editor, path) =>
		reload(editor, await files.readJson<PlainRecord>(path));

/** Kinds of assets that the open scene follows when their files change. One joins with a line. */
const reloadable = {
	texture: { extensions: [".png", ".jpg", ".jpeg", ".bmp", ".webp", ".tga"], reload: reloadTextures },
	material: { extensions: [".material"], reload: withContent(reloadMaterial) },
	mesh: {
		extensions: [".glb", ".gltf", ".korvale", ".obj", ".stl", ".fbx"],
		reload: (editor: EditorWindow, path: string) => reloadMeshes(editor, getProjectRelativePath(path), path),
	},
	gui: { extensions: [".gui"], reload: withContent(reloadGuiTexture) },
	"particle-system": { extensions: [".npss"], reload: withContent(reloadNodeParticleSystemSets) },
	scene: { extensions: [".scene"], reload: reloadSceneLinks },
} satisfies Record<string, { extensions: string[]; reload: Reload }>;

export type ReloadableAssetType = keyof typeof reloadable;

export interface ReloadedAsset {
	/** In the project. */
	path: string;
	/** Null for files that nothing in a scene is made from. */
	type: ReloadableAssetType | null;
	/** How many objects of the scene show the new version. */
	reloaded: number;
}

export function getReloadableAssetType(path: string): ReloadableAssetType | null {
	const extension = paths.extname(path).toLowerCase();
	const found = Object.entries(reloadable).find(([, { extensions }]) => extensions.includes(extension));
	return (found?.[0] as ReloadableAssetType | undefined) ?? null; // a key of the table
}

/** A path outside the project stays absolute. */
export function getProjectRelativePath(absolutePath: string): string {
	const path = absolutePath.replaceAll("\\", "/");
	const folder = projectConfiguration.path && `${paths.dirname(projectConfiguration.path)}/`;
	return folder && path.startsWith(folder) ? path.slice(folder.length) : path;
}

/** Lets the open scene follow a file that has changed on the disk. A file that can't be read changes nothing and rejects. */
export async function reloadAsset(editor: EditorWindow, absolutePath: string): Promise<ReloadedAsset> {
	const type = getReloadableAssetType(absolutePath);
	const reloaded = type ? await reloadable[type].reload(editor, absolutePath.replaceAll("\\", "/")) : 0;
	if (reloaded > 0) {
		onEditedObservable.notify({ isShown: false });
	}
	return { path: getProjectRelativePath(absolutePath), type, reloaded };
}

async function followSavedScene(editor: EditorWindow, scenePath: string) {
	if (editor.layout.preview.loadedScenePath === scenePath) {
		const name = paths.basename(scenePath);
		toast.warning(`Another window has saved "${name}". A save here will replace what was changed there in the same objects.`, {
			id: `${scenePath} was saved elsewhere`,
			// Its user is working in that other window.
			duration: Number.POSITIVE_INFINITY,
			closeButton: true,
		});
	}
	if ((await reloadSceneLinks(editor, scenePath)) > 0) {
		onEditedObservable.notify({ isShown: false });
	}
}

function followMovedAssets(editor: EditorWindow, news: MovedAssets) {
	// The other window looks after the list of moves; here it is read again when it is needed.
	forgetAssetsCache();
	return followInWindow(editor, news);
}

/** By the kind of news. Each takes what the window sends that saves such assets. */
const followers = new Map<string, (editor: EditorWindow, data: never) => unknown>([
	["scene", followSavedScene],
	["scene-picture", (_: EditorWindow, scenePath: string) => onScenePictureSavedObservable.notify(scenePath)],
	["gui", reloadGuiTexture],
	["material", followNodeMaterial],
	["particle-system", reloadNodeParticleSystemSets],
	["moved", followMovedAssets],
]);

/** What other windows save, this one shows. Returns how to stop. */
export function followOtherWindows(editor: EditorWindow): () => void {
	return onOtherWindowsNews(async (kind, data) => {
		try {
			await followers.get(kind)?.(editor, data as never); // see above
		} catch (error) {
			editor.layout.console.error(`This scene can't show what another window has saved: ${reasonOf(error)}`);
		}
	});
}
