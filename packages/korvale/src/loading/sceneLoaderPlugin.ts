import type { PlainRecord } from "../misc/plainRecord.ts";
import type { LoadProgress } from "../misc/webRequest.ts";
import { AssetContainer } from "../scene/assetContainer.ts";
import type { ObjectLists } from "../scene/objectLists.ts";
import type { Scene } from "../scene/scene.ts";

const resultLists = [
	"meshes",
	"transformNodes",
	"lights",
	"skeletons",
	"geometries",
	"animationGroups",
	"particleSystems",
	"spriteManagers",
] as const;

/** What an import has brought into the scene. */
export type SceneLoadResultLists = Pick<ObjectLists, (typeof resultLists)[number]>;

/** A file format. `data` is bytes or text, as the extension says; `options` are the caller's for this plug-in. */
export interface SceneLoaderPlugin {
	name: string;
	/**
	 * By extension, with its dot. With `takesChunks`, the `data` of large files is `FileChunks`; with `takesUrl` it is the
	 * URL, for those who let somebody else read the file.
	 */
	extensions: Record<string, { isBinary: boolean; takesChunks?: boolean; takesUrl?: boolean }>;
	importMeshAsync(
		names: string | string[] | null,
		scene: Scene,
		data: ArrayBuffer | string,
		rootUrl: string,
		onProgress?: LoadProgress,
		fileName?: string,
		options?: PlainRecord,
	): Promise<SceneLoadResultLists>;
	loadAsync(
		scene: Scene,
		data: ArrayBuffer | string,
		rootUrl: string,
		onProgress?: LoadProgress,
		fileName?: string,
		options?: PlainRecord,
	): Promise<void>;
	loadAssetContainerAsync(
		scene: Scene,
		data: ArrayBuffer | string,
		rootUrl: string,
		onProgress?: LoadProgress,
		fileName?: string,
		options?: PlainRecord,
	): Promise<AssetContainer>;
}

/**
 * Runs `build` while the scene collects nothing: all that it makes goes into the container. When it fails, what was made
 * so far ends, and the scene is as it was. `build` must not wait for anything, or it would collect what others make.
 */
export function BuildInContainer(scene: Scene, build: (container: AssetContainer) => void): AssetContainer {
	if (scene.isDisposed) {
		throw new Error("The scene was disposed."); // nobody would free what is made now
	}
	const container = new AssetContainer(scene);
	scene.stopCollecting(container);
	try {
		build(container);
	} catch (error) {
		container.dispose();
		throw error;
	} finally {
		scene.resumeCollecting();
	}
	return container;
}

export function listResults(container: AssetContainer): SceneLoadResultLists {
	return Object.fromEntries(resultLists.map((name) => [name, container[name]])) as unknown as SceneLoadResultLists; // its very keys
}

export interface ContainerLoader {
	name: string;
	extensions: SceneLoaderPlugin["extensions"];
	/** Reads everything it needs first, then builds with `BuildInContainer`. `names`: only these meshes; null: all. */
	load(source: {
		scene: Scene;
		data: ArrayBuffer | string;
		rootUrl: string;
		fileName: string;
		names: Set<string> | null;
		options: PlainRecord;
		onProgress?: LoadProgress;
	}): Promise<AssetContainer>;
}

/** All three operations of a plug-in from the one that fills a container. */
export function CreateContainerPlugin({ name, extensions, load }: ContainerLoader): SceneLoaderPlugin {
	const plugin: SceneLoaderPlugin = {
		name,
		extensions,
		async importMeshAsync(names, scene, data, rootUrl, onProgress, fileName = "", options = {}) {
			const wanted = names === null || names === "" ? null : new Set(Array.isArray(names) ? names : [names]);
			const container = await load({ scene, data, rootUrl, fileName, names: wanted, options, onProgress });
			container.addAllToScene();
			return listResults(container);
		},
		async loadAsync(scene, data, rootUrl, onProgress, fileName, options) {
			await plugin.importMeshAsync(null, scene, data, rootUrl, onProgress, fileName, options);
		},
		loadAssetContainerAsync: (scene, data, rootUrl, onProgress, fileName = "", options = {}) =>
			load({ scene, data, rootUrl, fileName, names: null, options, onProgress }),
	};
	return plugin;
}
