import { files, paths } from "desktop-shell/page";
import { type PlainRecord, type Scene, SceneLoader } from "korvale";
import { toast } from "sonner";
import type { EditorWindow } from "../../editor/editor-window.ts";
import { Breath } from "../../tools/breath.ts";
import { updateAllLights } from "../../tools/light/shadows.ts";
import { forceCompileAllSceneMaterials } from "../../tools/material/compile.ts";
import { loadSavedAssetsCache } from "../assets-cache.ts";
import { checkProjectCachedCompressedTextures } from "../compressed-textures.ts";
import { finishInterruptedTransaction } from "../folder-transaction.ts";
import { separateIdentities } from "../identities.ts";
import { getSceneFiles } from "../scene-files.ts";
import { checkScenePath, getRelativeScenePath, isMissing, type SceneSubfolder, sceneSubfolders } from "../scene-folder.ts";
import { takeTurn } from "../scene-turn.ts";
import { loadAnimationGroups, parseAnimationGroup } from "./animation-groups.ts";
import { createNewSceneDefaultNodes } from "./default-nodes.ts";
import { fillClusteredLights, nameTextures, refreshBounds, rememberFiles, resolveParents } from "./finish.ts";
import { loadMeshes } from "./meshes.ts";
import { loadMorphTargetManagers } from "./morph-targets.ts";
import { loadCameras, loadLights, loadSkeletons, loadTransformNodes } from "./nodes.ts";
import { reportFailedFile, type SceneReader, type SceneReaderOptions } from "./options.ts";
import { showLoadSceneProgressDialog } from "./progress.ts";
import { isVisibleName, parseRecord } from "./read-objects.ts";
import { createSceneLoadResult, type SceneLoadResult } from "./result.ts";
import { applySceneSettings } from "./settings.ts";
import { loadShadowGenerators } from "./shadow-generators.ts";
import { registerTextureParser } from "./texture-parser.ts";

/** In this order: each kind refers to those before it. */
const readers: [folder: SceneSubfolder, read: SceneReader][] = [
	["nodes", loadTransformNodes],
	["skeletons", loadSkeletons],
	["meshes", loadMeshes],
	["morphTargetManagers", loadMorphTargetManagers],
	["lights", loadLights],
	["cameras", loadCameras],
	["shadowGenerators", loadShadowGenerators],
	["animationGroups", loadAnimationGroups],
];

/** Kinds that have no classes yet. Their files stay as they are, through every load and save. */
const unknownKinds: SceneSubfolder[] = [
	"sceneLinks",
	"gui",
	"soundNodes",
	"particleSystems",
	"nodeParticleSystemSets",
	"sprite-maps",
	"sprite-managers",
	"splats",
];

/** Folders that hold data of others' files. */
const dataFolders: SceneSubfolder[] = ["geometries", "morphTargets", "splats"];

/** Another scene took the place of the one being loaded. */
class SceneClosedError extends Error {}

class LoadBreath extends Breath {
	constructor(private readonly _scene: Scene) {
		super();
	}

	override take(): Promise<void> | undefined {
		if (this._scene.isDisposed) {
			throw new SceneClosedError("The scene was closed while it was loaded.");
		}
		return super.take();
	}
}

/**
 * Reads a scene folder into the empty scene of the viewport. A file that can't be read costs only itself; a failure of
 * the whole is reported here and handed on.
 */
export async function loadScene(editor: EditorWindow, projectPath: string, scenePath: string): Promise<SceneLoadResult> {
	const { preview, console } = editor.layout;
	const scene = preview.scene!;
	const relativeScenePath = getRelativeScenePath(projectPath, scenePath);
	// From here on the folder and the viewport differ: no save may touch the folder.
	preview.loadedScenePath = null;
	preview.setRenderScene(false);
	console.log(`Loading scene "${relativeScenePath}"`);
	const progress = await showLoadSceneProgressDialog(`Loading ${paths.basename(scenePath)}`);
	try {
		registerTextureParser(editor);
		// Geometry in files of its own comes at once, wherever the engine itself loads a scene.
		SceneLoader.ForceFullSceneLoadingForIncremental = true;
		await checkScenePath(projectPath, scenePath);
		const options: SceneReaderOptions = {
			projectPath,
			scenePath,
			relativeScenePath,
			loadResult: createSceneLoadResult(),
			progress,
			progressStep: 0,
			assetsCache: loadSavedAssetsCache(),
			files: getSceneFiles(scene),
			claimed: new Set(),
			unread: new Set(),
			hasFailures: false,
			waitingParents: new Map(),
			breath: new LoadBreath(scene),
		};
		await takeTurn(scenePath, () => readSceneFolder(editor, scene, options));

		progress.setName("Compiling materials");
		await options.breath.pause();
		await forceCompileAllSceneMaterials(scene);
		await options.breath.take();
		updateAllLights(scene);
		preview.loadedScenePath = scenePath;
		console.log("Scene loaded and editor is ready.");
		if (options.hasFailures) {
			toast.warning("Not everything in the scene could be loaded. See the console.");
		}
		checkProjectCachedCompressedTextures(editor).catch((error) => console.error(`Compressed textures could not be checked: ${error}`));
		return options.loadResult;
	} catch (error) {
		if (!(error instanceof SceneClosedError)) {
			console.error(`Failed to load scene "${relativeScenePath}": ${error instanceof Error ? error.message : error}`);
			toast.error(`Scene "${paths.basename(scenePath)}" could not be loaded.`);
		}
		throw error;
	} finally {
		progress.dispose();
		if (preview.scene === scene) {
			preview.setRenderScene(true);
		}
	}
}

async function listSubfolders(scenePath: string): Promise<Record<SceneSubfolder, string[]>> {
	const listings = await Promise.all(
		sceneSubfolders.map(async (folder) => {
			const entries = await files.list(paths.join(scenePath, folder)).catch((error) => {
				if (isMissing(error)) {
					return []; // a kind without objects may have no folder
				}
				throw error;
			});
			return [folder, entries.filter((entry) => !entry.isFolder).map((entry) => entry.name)];
		}),
	);
	return Object.fromEntries(listings);
}

async function readSceneFolder(editor: EditorWindow, scene: Scene, options: SceneReaderOptions): Promise<void> {
	await finishInterruptedTransaction(options.scenePath);
	const listings = await listSubfolders(options.scenePath);
	const counted = sceneSubfolders.filter((folder) => !dataFolders.includes(folder)).flatMap((folder) => listings[folder]);
	options.progressStep = 100 / Math.max(1, counted.length);

	const settings = await readSettings(editor, options);
	// The viewport may show another scene by now, whose camera must not be replaced.
	await options.breath.take();
	options.files.configuration = settings;
	try {
		applySceneSettings(editor, scene, settings, options);
	} catch (error) {
		keepSettings(editor, error, options);
	}
	if (settings.newScene) {
		createNewSceneDefaultNodes(editor, options.loadResult);
	}
	for (const folder of unknownKinds) {
		for (const entry of listings[folder].filter(isVisibleName)) {
			options.unread.add(`${folder}/${entry}`);
		}
	}
	for (const [folder, read] of readers) {
		await read(editor, listings[folder], scene, options);
	}

	nameTextures(scene);
	loadFormerAnimationGroups(editor, scene, settings, options);
	resolveParents(editor, scene, options);
	fillClusteredLights(editor, scene, settings.clusteredLight);
	separateIdentities(scene);
	await refreshBounds(scene, options);
	rememberFiles(scene, listings, options);
}

/** Without its settings a folder is no scene; with damaged ones the objects still load. */
async function readSettings(editor: EditorWindow, options: SceneReaderOptions): Promise<PlainRecord> {
	const [content] = await files.readMany([paths.join(options.scenePath, "config.json")]);
	if (content instanceof Error) {
		throw content;
	}
	try {
		return parseRecord("config.json", content!, options);
	} catch (error) {
		keepSettings(editor, error, options);
		return {};
	}
}

/** What can't be understood stays as it is; the objects load all the same. */
function keepSettings(editor: EditorWindow, error: unknown, options: SceneReaderOptions) {
	reportFailedFile(editor, "configuration", "config.json", error, options);
	options.files.kept.add("config.json");
}

/** Older scenes have them among the settings. The next save gives them files of their own. */
function loadFormerAnimationGroups(editor: EditorWindow, scene: Scene, settings: PlainRecord, options: SceneReaderOptions) {
	try {
		for (const record of settings.animationGroups ?? []) {
			const group = parseAnimationGroup(record, scene);
			if (group) {
				options.loadResult.animationGroups.push(group);
			}
		}
	} catch (error) {
		keepSettings(editor, error, options);
	}
}
