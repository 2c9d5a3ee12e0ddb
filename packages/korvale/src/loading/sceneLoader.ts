import type { PlainRecord } from "../misc/plainRecord.ts";
import { GetUrlPath, LoadChunks, LoadFile, type LoadProgress } from "../misc/webRequest.ts";
import type { AssetContainer } from "../scene/assetContainer.ts";
import type { Scene } from "../scene/scene.ts";
import type { SceneLoaderPlugin, SceneLoadResultLists } from "./sceneLoaderPlugin.ts";

const plugins = new Map<string, SceneLoaderPlugin>();

/** The registered file formats, and what all of them have in common. */
export const SceneLoader = {
	/** Shows the loading screen while a scene is appended. */
	ShowLoadingScreen: false,
	/** Imports only resolve when all geometry is loaded, including that in separate files. */
	ForceFullSceneLoadingForIncremental: false,

	/** A plug-in that is registered later replaces earlier ones for the same extensions. */
	RegisterPlugin(plugin: SceneLoaderPlugin): void {
		for (const extension of Object.keys(plugin.extensions)) {
			plugins.set(extension.toLowerCase(), plugin);
		}
	},

	GetPluginForExtension(extension: string): SceneLoaderPlugin | undefined {
		const lower = extension.toLowerCase();
		return plugins.get(lower.startsWith(".") ? lower : `.${lower}`);
	},

	/** The extensions of all supported formats, in lower case and with their dots. */
	GetExtensions(): string[] {
		return [...plugins.keys()];
	},
};

export interface LoadOptions {
	/** The folder, ending in "/". Default: that of the file. */
	rootUrl?: string;
	/** The format, if it differs from the file's extension. */
	pluginExtension?: string;
	/** Plug-in name → its options. */
	pluginOptions?: PlainRecord;
	onProgress?: LoadProgress;
}

interface OpenedFile {
	plugin: SceneLoaderPlugin;
	data: ArrayBuffer | string;
	rootUrl: string;
	fileName: string;
	options: PlainRecord;
}

function split(fileName: string, rootUrl: string | undefined): { rootUrl: string; fileName: string } {
	const end = fileName.startsWith("data:") || rootUrl !== undefined ? 0 : GetUrlPath(fileName).lastIndexOf("/") + 1;
	return { rootUrl: rootUrl ?? fileName.slice(0, end), fileName: fileName.slice(end) };
}

async function loadWhole(url: string, isBinary: boolean, onProgress?: LoadProgress): Promise<ArrayBuffer | string> {
	const bytes = await LoadFile(url, onProgress);
	return isBinary ? bytes : new TextDecoder().decode(bytes);
}

async function open(path: string, options: LoadOptions): Promise<OpenedFile> {
	const { rootUrl, fileName } = split(path, options.rootUrl);
	const extension = (options.pluginExtension ?? /\.[^./]*$/.exec(GetUrlPath(fileName))?.[0] ?? "").toLowerCase();
	const plugin = SceneLoader.GetPluginForExtension(extension);
	if (!plugin) {
		throw new Error(`"${extension}" files are not supported`);
	}
	const { isBinary = false, takesChunks = false, takesUrl = false } = plugin.extensions[extension] ?? {};
	const url = /^(data|blob|https?):/.test(fileName) ? fileName : rootUrl + fileName;
	const read = () =>
		takesChunks
			? (LoadChunks(url, options.onProgress) as Promise<ArrayBuffer>) // or `FileChunks`, if the plug-in has requested that
			: loadWhole(url, isBinary, options.onProgress);
	const data = takesUrl ? url : await read();
	return { plugin, data, rootUrl, fileName, options: options.pluginOptions?.[plugin.name] ?? {} };
}

/** Readers throw an `Error` for invalid files. Any other error comes from code that didn't expect the file's content. */
function explain(error: unknown): string {
	return error instanceof Error && error.constructor !== Error
		? "it is damaged, or its extension is wrong"
		: String((error as Error)?.message ?? error);
}

/** Every error names the file. If the engine is disposed meanwhile, the promise never settles. */
async function load<T>(path: string, scene: Scene, options: LoadOptions, run: (file: OpenedFile) => Promise<T>): Promise<T> {
	try {
		const file = await open(path, options);
		if (scene.isDisposed) {
			return await new Promise(() => {});
		}
		return await run(file);
	} catch (error) {
		if (scene.isDisposed) {
			return new Promise(() => {});
		}
		const reason = explain(error);
		throw reason.includes(path) ? error : new Error(`Can't load "${path.slice(0, 300)}": ${reason}`, { cause: error });
	}
}

/**
 * Imports the objects of a file. With `meshNames`, only these meshes and everything that they need. Models in metres, such as .glb, are
 * tiny in a scene in centimetres: `root.scaling.scaleInPlace(100)` keeps the mirrored axis of their root.
 */
export function ImportMeshAsync(
	fileName: string,
	scene: Scene,
	options: LoadOptions & { meshNames?: string | string[] | null } = {},
): Promise<SceneLoadResultLists> {
	return load(fileName, scene, options, (file) =>
		file.plugin.importMeshAsync(options.meshNames ?? null, scene, file.data, file.rootUrl, options.onProgress, file.fileName, file.options),
	);
}

/** Adds a whole scene, including its environment map and colours. */
export async function AppendSceneAsync(fileName: string, scene: Scene, options: LoadOptions = {}): Promise<void> {
	const engine = scene.getEngine();
	if (SceneLoader.ShowLoadingScreen) {
		engine.displayLoadingUI();
	}
	try {
		await load(fileName, scene, options, (file) =>
			file.plugin.loadAsync(scene, file.data, file.rootUrl, options.onProgress, file.fileName, file.options),
		);
	} finally {
		if (SceneLoader.ShowLoadingScreen) {
			engine.hideLoadingUI();
		}
	}
}

/** Loads a file without adding anything to the scene. */
export function LoadAssetContainerAsync(fileName: string, scene: Scene, options: LoadOptions = {}): Promise<AssetContainer> {
	return load(fileName, scene, options, (file) =>
		file.plugin.loadAssetContainerAsync(scene, file.data, file.rootUrl, options.onProgress, file.fileName, file.options),
	);
}
