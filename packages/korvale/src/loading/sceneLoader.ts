import type { PlainRecord } from "../misc/plainRecord.ts";
import { GetUrlPath, LoadChunks, LoadFile, type LoadProgress } from "../misc/webRequest.ts";
import type { AssetContainer } from "../scene/assetContainer.ts";
import type { Scene } from "../scene/scene.ts";
import type { SceneLoaderPlugin, SceneLoadResultLists } from "./sceneLoaderPlugin.ts";

const plugins = new Map<string, SceneLoaderPlugin>();

/** The file formats, and what all loads have in common. */
export const SceneLoader = {
	/** Covers the canvas with the loading screen while a scene is appended. */
	ShowLoadingScreen: false,
	/** Imports end only when all geometry is there, that of files of its own included. */
	ForceFullSceneLoadingForIncremental: false,

	/** One registered later takes over the extensions that it names. */
	RegisterPlugin(plugin: SceneLoaderPlugin): void {
		for (const extension of Object.keys(plugin.extensions)) {
			plugins.set(extension.toLowerCase(), plugin);
		}
	},

	GetPluginForExtension(extension: string): SceneLoaderPlugin | undefined {
		const lower = extension.toLowerCase();
		return plugins.get(lower.startsWith(".") ? lower : `.${lower}`);
	},

	/** Of all formats that can be read, in lower case and with their dots. */
	GetExtensions(): string[] {
		return [...plugins.keys()];
	},
};

export interface LoadOptions {
	/** Folder, ending in "/". Without it the file's own. */
	rootUrl?: string;
	/** The format, whatever the file's name ends in. */
	pluginExtension?: string;
	/** By the plug-in's name. */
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
			? (LoadChunks(url, options.onProgress) as Promise<ArrayBuffer>) // or its parts, as the plug-in has asked for
			: loadWhole(url, isBinary, options.onProgress);
	const data = takesUrl ? url : await read();
	return { plugin, data, rootUrl, fileName, options: options.pluginOptions?.[plugin.name] ?? {} };
}

/** Readers refuse with an `Error`. Any other kind comes from code that met what no sound file holds. */
function explain(error: unknown): string {
	return error instanceof Error && error.constructor !== Error
		? "it is damaged, or its extension is wrong"
		: String((error as Error)?.message ?? error);
}

/** Every failure names the file. A load whose engine ends meanwhile has nobody left to tell, and never settles. */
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

/** Brings what a file holds into the scene; with `meshNames` only these meshes and what they need. */
export function ImportMeshAsync(
	fileName: string,
	scene: Scene,
	options: LoadOptions & { meshNames?: string | string[] | null } = {},
): Promise<SceneLoadResultLists> {
	return load(fileName, scene, options, (file) =>
		file.plugin.importMeshAsync(options.meshNames ?? null, scene, file.data, file.rootUrl, options.onProgress, file.fileName, file.options),
	);
}

/** Adds a whole scene, with its environment map and colours where the file has them. */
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

/** Loads without adding anything to the scene. */
export function LoadAssetContainerAsync(fileName: string, scene: Scene, options: LoadOptions = {}): Promise<AssetContainer> {
	return load(fileName, scene, options, (file) =>
		file.plugin.loadAssetContainerAsync(scene, file.data, file.rootUrl, options.onProgress, file.fileName, file.options),
	);
}
