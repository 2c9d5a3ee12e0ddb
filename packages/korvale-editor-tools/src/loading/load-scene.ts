// Registers classes that scene files refer to.
import "korvale-materials";
import { FileReading, GetReason, LoadFile, Mesh, type PlainRecord, ResolveUrl, type Scene, SceneLoader, Sprite } from "korvale";
import { runInOwnTurn } from "../own-turn.ts";
import {
	_applyScriptsForObject,
	_preloadScriptsAssets,
	getScriptedObjects,
	type ScriptsMap,
	startScripts,
} from "../scripts/run-scripts.ts";
import { startWithFirstFrame } from "./first-frame.ts";
import { preparePage } from "./game-page.ts";
import { giveControls } from "./player-controls.ts";
import { recordReaders } from "./readers/index.ts";
import { ScaledTextures } from "./scaled-textures.ts";

export interface LoadSceneOptions {
	/** The size of the materials' textures, if an optimized export has created smaller ones. */
	quality?: "low" | "medium" | "high";
	/** Called with the loaded fraction, from 0 to 1. */
	onProgress?: (fraction: number) => void;
	/**
	 * Lets the player control the active camera. Scripts can change that from their `onStart` on. "shared": the page also handles the
	 * same keys and clicks.
	 */
	controls?: "own" | "shared";
}

/** Fractions of the progress: after the file, then after everything to which it refers. */
const shares = { file: 0.4, objects: 0.6 };

/**
 * On a web server, "/scene/" is a URL with percent-encoded names. If files are read in another way, as in the editor's play mode,
 * it may also be a path on the disk.
 */
const findFolder = (folder: string): string =>
	FileReading.read || !globalThis.document ? folder : new URL(folder || ".", document.baseURI).href;

interface SceneSource {
	folder: string;
	scriptsMap: ScriptsMap;
	options: LoadSceneOptions;
}

const sources = new WeakMap<Scene, SceneSource>();

/** How a scene was loaded. The next level of its game is loaded in the same way. */
export function getSceneSource(scene: Scene): SceneSource {
	const source = sources.get(scene);
	if (!source) {
		throw new Error("openScene needs a scene that was loaded with loadScene");
	}
	return source;
}

const loads = new WeakMap<Scene, Promise<void>>();

/**
 * Loads an exported scene into another one and starts its scripts. `folder` ends in "/". If the scene is disposed meanwhile,
 * this stops without any further effect.
 */
export function loadScene(
	folder: string,
	fileName: string,
	scene: Scene,
	scriptsMap: ScriptsMap = {},
	options: LoadSceneOptions = {},
): Promise<void> {
	const load = () => loadInTurn(folder, fileName, scene, scriptsMap, options);
	// Parts of a level that are loaded at the same time would start each other's scripts.
	const loading = loads.get(scene)?.then(load) ?? load();
	loads.set(
		scene,
		loading.catch(() => {}),
	);
	return loading;
}

async function loadInTurn(
	folder: string,
	fileName: string,
	scene: Scene,
	scriptsMap: ScriptsMap,
	{ quality = "high", onProgress, controls }: LoadSceneOptions,
): Promise<void> {
	const isPart = sources.has(scene);
	sources.set(scene, { folder, scriptsMap, options: { quality } });
	scene.clonesParticles = true;
	if (!scene.isDisposed) {
		preparePage(scene.getEngine());
	}
	const rootUrl = findFolder(folder);
	// Pages may add a query to get the newest version.
	const [, name = "", query = ""] = /^(.*?)((?<=\.korvale)\?.*)?$/.exec(fileName) ?? [];
	const bytes = await LoadFile(
		ResolveUrl(name, rootUrl) + query,
		({ loaded, total }) => total > 0 && onProgress?.((loaded / total) * shares.file),
	);
	if (scene.isDisposed) {
		return;
	}
	const record = parseScene(bytes, fileName);
	useOwnNodes(record);
	const textures = new ScaledTextures(rootUrl);
	if (quality !== "high") {
		await textures.choose(record, quality, scene.getEngine());
		if (scene.isDisposed) {
			return;
		}
	}
	// Parts of a level may be loaded into it while it runs: then the scene's own values stay, and what is there isn't started again.
	const former = isPart && scene.rootNodes.length > 0 ? new Set(getScriptedObjects(scene)) : null;
	const plugin = SceneLoader.GetPluginForExtension(".korvale")!; // the engine has it
	await (former
		? plugin.importMeshAsync(null, scene, record as never, rootUrl, undefined, fileName)
		: plugin.loadAsync(scene, record as never, rootUrl, undefined, fileName));
	// While its sounds are coming, the level may make more.
	const present = new Set(getScriptedObjects(scene));
	textures.claim(scene);
	scene.activeCamera ??= scene.cameras[0] ?? null;
	for (const read of recordReaders) {
		if (scene.isDisposed) {
			return;
		}
		await read({ scene, record, rootUrl, former });
	}
	onProgress?.(shares.objects);

	const isOwn = (object: object) => !former?.has(object) && (present.has(object) || object instanceof Sprite);
	const objects = scene.isDisposed ? [] : getScriptedObjects(scene).filter(isOwn);
	await _preloadScriptsAssets(objects, scriptsMap, scene, rootUrl);
	await whenReady(scene, textures, (fraction) => onProgress?.(shares.objects + fraction * (1 - shares.objects)));
	await runInOwnTurn(() => {
		if (scene.isDisposed) {
			return;
		}
		// Bones and morph targets can make a mesh larger than its geometry. Shadows, lamps and collisions need its size.
		for (const mesh of scene.meshes.filter((mesh) => !former?.has(mesh))) {
			mesh.refreshBoundingInfo({ applySkeleton: true, applyMorph: true });
		}
		if (controls && !former) {
			giveControls(scene, controls === "shared");
		}
		for (const object of objects) {
			_applyScriptsForObject(scene, object, scriptsMap, rootUrl);
		}
		// In a running level, they have started just now.
		if (!former) {
			startScripts(scene, objects);
			startWithFirstFrame(scene);
		}
		onProgress?.(1);
	});
}

function parseScene(bytes: ArrayBuffer, fileName: string): PlainRecord {
	const text = new TextDecoder().decode(bytes);
	// Many servers answer with their start page when a file is missing.
	if (text.startsWith("<")) {
		throw new Error(`Can't load "${fileName}": there is no such file`);
	}
	try {
		return JSON.parse(text);
	} catch (error) {
		throw new Error(`"${fileName}" is not an exported scene: ${GetReason(error)}`, { cause: error });
	}
}

/**
 * Replaces the editor's own kinds of nodes by plain ones of the engine; the readers add the rest. Otherwise, a game that is
 * played in the editor would get the editor's classes, and could behave differently than for players.
 */
function useOwnNodes(record: PlainRecord): void {
	for (const node of record.transformNodes ?? []) {
		if (node.type === "SceneLinkNode") {
			node.metadata = { ...node.metadata, isSceneLink: true };
		}
		node.type = "TransformNode";
	}
	for (const mesh of record.meshes ?? []) {
		mesh.type = mesh.metadata?.isCollisionMesh || mesh.isNodeParticleSystemMesh ? "Mesh" : mesh.type;
	}
}

/** Waits until textures and geometry are loaded, or have failed. */
async function whenReady(scene: Scene, textures: ScaledTextures, onProgress: (fraction: number) => void): Promise<void> {
	const isComing = (mesh: object) => (mesh as Mesh).delayLoadState === Mesh.DELAYLOADSTATE_LOADING;
	const meshes = scene.meshes.filter(isComing);
	while (!scene.isDisposed && (textures.mend() || !scene.isReady())) {
		const arrived = scene.textures.filter((texture) => texture.isReady() || texture.loadingError).length;
		const waiting = meshes.filter(isComing).length;
		onProgress((arrived + meshes.length - waiting) / Math.max(1, scene.textures.length + meshes.length));
		await new Promise((resolve) => setTimeout(resolve, 20));
	}
}
