import { paths } from "desktop-shell/page";
import { type PlainRecord, type Scene, SceneLoader } from "korvale";
import type { EditorWindow } from "../../editor/editor-window.ts";
import { toFileText } from "../../kinds/files/records.ts";
import { type MovedAssets, onAssetsMovedObservable } from "../../tools/asset-broadcasts.ts";
import { limitShadowsByRange } from "../../tools/light/shadows.ts";
import { listen } from "../../tools/listen.ts";
import { forceCompileAllSceneMaterials } from "../../tools/material/compile.ts";
import { onSceneOpenedObservable } from "../../tools/observables.ts";
import { reasonOf } from "../../tools/reason.ts";
import { updateIblShadowsRenderPipeline } from "../../tools/rendering/ibl-shadows.ts";
import { toast } from "../../ui/toaster.tsx";
import { checkProjectCachedCompressedTextures } from "../compressed-textures.ts";
import { mergeConflicts } from "../git/merge-conflicts.ts";
import { separateIdentities } from "../identities.ts";
import { rememberMaterials } from "../material-files.ts";
import { followMovesInScene } from "../moves/follow.ts";
import { followPath, listMovedNames } from "../moves/follow-in-window.ts";
import { recordMovesInGit } from "../moves/moves-in-git.ts";
import { recordMovesOutside } from "../moves/moves-outside.ts";
import { showLoadSceneProgressDialog } from "../progress.tsx";
import { noteCommit } from "../save/discarded-changes.ts";
import { serializeSceneSettings, settingsName } from "../save/settings.ts";
import { checkScenePath } from "../scene-folder.ts";
import { withSceneLock } from "../scene-lock.ts";
import { readSceneView } from "../scene-view.ts";
import {
	fillClusteredLights,
	refreshBounds,
	rememberFiles,
	reportCopies,
	reportFailedTextures,
	reportLostParents,
	sortByAge,
} from "./finish.ts";
import { followLinks } from "./follow-links.ts";
import { readObjects } from "./objects.ts";
import { createSceneLoadResult, type SceneLoadResult } from "./result.ts";
import { showLinkedScenes } from "./scene-link.ts";
import { SceneClosedError, SceneReader } from "./scene-reader.ts";
import { applyCameraEffects, applySceneSettings } from "./settings.ts";
import { registerTextureParser } from "./texture-parser.ts";

/**
 * Reads a scene folder into the empty scene of the viewport. A damaged file doesn't stop the load of the others; if the whole
 * load fails, that is reported here and rethrown.
 */
export async function loadScene(editor: EditorWindow, projectPath: string, scenePath: string): Promise<SceneLoadResult> {
	const { preview, console } = editor.layout;
	const scene = preview.scene!;
	const relativeScenePath = paths.relative(projectPath, scenePath);
	// Until the scene is loaded, a save would replace the folder's contents by an incomplete scene.
	preview.loadedScenePath = null;
	preview.setRenderScene(false);
	console.log(`Loading scene "${relativeScenePath}"`);
	const progress = await showLoadSceneProgressDialog(`Loading ${paths.basename(scenePath)}`);
	const moved: MovedAssets[] = [];
	const stopListening = listen(onAssetsMovedObservable, (assets) => void moved.push(assets));
	try {
		registerTextureParser(editor);
		// Makes the engine load geometry files right away, also in scenes that it loads itself.
		SceneLoader.ForceFullSceneLoadingForIncremental = true;
		await mergeConflicts(projectPath, console);
		await recordMovesInGit(projectPath);
		await recordMovesOutside(projectPath);
		const reader = new SceneReader(editor, scene, projectPath, scenePath, progress);
		await fillScene(editor, reader);
		await noteCommit(scene, projectPath);
		reportLostParents(editor, reader);
		reportCopies(editor, reader);

		progress.setName("Compiling materials");
		await reader.yielder.yieldNow();
		await forceCompileAllSceneMaterials(scene);
		await reader.yielder.yieldIfDue();
		limitShadowsByRange(scene);
		updateIblShadowsRenderPipeline(scene);
		// Objects that were read before a move but created after it still have the old paths.
		for (const assets of moved) {
			followMovesInScene(scene, listMovedNames(assets));
		}
		preview.loadedScenePath = moved.reduce(followPath, scenePath);
		onSceneOpenedObservable.notify();
		console.log("Scene loaded and editor is ready.");
		// With an id, so that the notice is only shown once.
		const tellFailures = () => toast.warning("Not everything in the scene could be loaded. See the console.", { id: scenePath });
		if (reader.hasFailures) {
			tellFailures();
		}
		reportFailedTextures(scene, (reason) => {
			console.error(reason);
			tellFailures();
		});
		checkProjectCachedCompressedTextures(editor).catch((error) => console.error(`Compressed textures could not be checked: ${error}`));
		return createSceneLoadResult(reader.created);
	} catch (error) {
		if (!(error instanceof SceneClosedError)) {
			console.error(`Failed to load scene "${relativeScenePath}": ${reasonOf(error)}`);
			toast.error(`Scene "${paths.basename(scenePath)}" could not be loaded.`);
		}
		throw error;
	} finally {
		stopListening();
		progress.dispose();
		if (preview.scene === scene) {
			preview.setRenderScene(true);
		}
	}
}

/** Reads the folder and all scenes that it links to. */
export async function fillScene(editor: EditorWindow, reader: SceneReader): Promise<void> {
	const { projectPath, scenePath, scene } = reader;
	await checkScenePath(projectPath, scenePath);
	const settings = await withSceneLock(scenePath, () => readSceneFolder(editor, scene, reader));
	await showLinkedScenes(editor, reader, [paths.relative(projectPath, scenePath)]);
	followLinks(scene);
	// Effects can refer to what links show.
	applyCameraEffects(scene, settings, (error) => reader.fail("configuration", "config.json", error));
	// A new scene has no settings to compare with until its first save.
	if (!settings.newScene) {
		reader.files.rememberText(settingsName, toFileText(serializeSceneSettings(editor, scene)));
	}
}

async function readSceneFolder(editor: EditorWindow, scene: Scene, reader: SceneReader): Promise<PlainRecord> {
	const view = await readSceneView(reader.projectPath, reader.scenePath);
	let valid: PlainRecord = {};
	const settings = await readObjects(editor, reader, (settings, report) => {
		// The scene's effects refer to the camera by the id in its files.
		// That of a new scene looks where the user was in the former one: perhaps past all that there is.
		const own = settings.newScene ? undefined : settings.editorCamera;
		const editorCamera = view ? { ...view, id: settings.editorCamera?.id ?? view.id } : own;
		valid = applySceneSettings(editor, scene, { ...settings, editorCamera }, reader, report);
	});
	sortByAge(editor, scene);
	fillClusteredLights(editor, scene, valid.clusteredLight);
	separateIdentities(scene);
	await refreshBounds(reader);
	await rememberFiles(scene, reader);
	rememberMaterials(scene, reader.materials);
	return settings;
}
