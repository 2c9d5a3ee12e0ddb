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

/** The objects that an import has added to the scene. */
export type SceneLoadResultLists = Pick<ObjectLists, (typeof resultLists)[number]>;

/** A file format. `data` is binary or text, depending on the extension; `options` are those of the caller for this plug-in. */
export interface SceneLoaderPlugin {
	name: string;
	/**
	 * By extension, including the dot. With `takesChunks`, the `data` of large files is `FileChunks`. With `takesUrl`, it is the
	 * URL, for plug-ins that load the file themselves.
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
 * Runs `build` and adds all objects that it creates to the container instead of the scene. If it fails, they are disposed, and
 * the scene stays as it was. `build` must be synchronous, because it would otherwise also collect objects of other code.
 */
export function BuildInContainer(scene: Scene, build: (container: AssetContainer) => void): AssetContainer {
	if (scene.isDisposed) {
		throw new Error("The scene was disposed."); // nobody would dispose the new objects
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
	return Object.fromEntries(resultLists.map((name) => [name, container[name]])) as unknown as SceneLoadResultLists; // its own keys
}

export interface ContainerLoader {
	name: string;
	extensions: SceneLoaderPlugin["extensions"];
	/** First reads all data, then creates the objects in `BuildInContainer`. `names`: only these meshes; null: all. */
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

/** Creates all three operations of a plug-in from a function that fills a container. */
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
