import { files, paths } from "desktop-shell/page";
import { type PlainRecord, type Scene, SceneLoader } from "korvale";
import { toast } from "sonner";
import type { EditorWindow } from "../../editor/editor-window.ts";
import { readAnimationGroup } from "../../kinds/animation-group.ts";
import { kinds } from "../../kinds/index.ts";
import { updateAllLights } from "../../tools/light/shadows.ts";
import { forceCompileAllSceneMaterials } from "../../tools/material/compile.ts";
import { checkProjectCachedCompressedTextures } from "../compressed-textures.ts";
import { separateIdentities } from "../identities.ts";
import { findStoredMaterials, rememberMaterials } from "../material-files.ts";
import { mendInterruptedTransaction } from "../mend-transaction.ts";
import { serializeSceneSettings } from "../save/settings.ts";
import { checkScenePath, getRelativeScenePath, getSceneSubfolders, listSceneFiles } from "../scene-folder.ts";
import { takeTurn } from "../scene-turn.ts";
import { createNewSceneDefaultNodes } from "./default-nodes.ts";
import { fillClusteredLights, nameTextures, refreshBounds, rememberFiles, resolveParents } from "./finish.ts";
import { showLoadSceneProgressDialog } from "./progress.ts";
import { decodeText } from "./read-files.ts";
import { createSceneLoadResult, type SceneLoadResult } from "./result.ts";
import { SceneClosedError, SceneReader } from "./scene-reader.ts";
import { applySceneSettings, chooseFirstVersion } from "./settings.ts";
import { registerTextureParser } from "./texture-parser.ts";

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
		const reader = new SceneReader(editor, scene, projectPath, scenePath, progress);
		await takeTurn(scenePath, () => readSceneFolder(editor, scene, reader));

		progress.setName("Compiling materials");
		await reader.breath.pause();
		await forceCompileAllSceneMaterials(scene);
		await reader.breath.take();
		updateAllLights(scene);
		preview.loadedScenePath = scenePath;
		console.log("Scene loaded and editor is ready.");
		if (reader.hasFailures) {
			toast.warning("Not everything in the scene could be loaded. See the console.");
		}
		checkProjectCachedCompressedTextures(editor).catch((error) => console.error(`Compressed textures could not be checked: ${error}`));
		return createSceneLoadResult(reader.created);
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

/** The files of each subfolder, in their order. */
function sortByFolder(names: Iterable<string>): ReadonlyMap<string, string[]> {
	const listings = new Map(getSceneSubfolders().map((folder) => [folder, [] as string[]]));
	for (const name of names) {
		const [folder, entry, ...deeper] = name.split("/");
		if (entry === undefined && listings.has(folder!)) {
			// What can't be listed must never count as empty.
			throw new Error(`ENOTDIR: "${folder}" is a file where a folder should be.`);
		}
		if (entry !== undefined && deeper.length === 0) {
			listings.get(folder!)?.push(entry);
		}
	}
	return listings;
}

async function readSceneFolder(editor: EditorWindow, scene: Scene, reader: SceneReader): Promise<void> {
	const news = await mendInterruptedTransaction(reader.scenePath, () => reader.progress.setName("Finishing an interrupted save"));
	if (news) {
		editor.layout.console.warn(news);
	}
	const [present, materials] = await Promise.all([listSceneFiles(reader.scenePath), findStoredMaterials(reader.projectPath)]);
	reader.files.seen = present;
	reader.materials = materials;
	const listings = sortByFolder(reader.files.seen.keys());
	const objectFiles = [...listings.values()].flat().filter((entry) => entry.endsWith(".json"));
	reader.progressStep = 100 / Math.max(1, objectFiles.length);

	const settings = await readSettings(reader);
	// The viewport may show another scene by now, whose camera must not be replaced.
	await reader.breath.take();
	const reportSettings = (error: unknown) => reader.fail("configuration", "config.json", error);
	applySceneSettings(editor, scene, settings, reader, reportSettings);
	if (settings.newScene) {
		reader.created.push(...createNewSceneDefaultNodes(editor));
	}
	for (const { file } of kinds) {
		await file?.load(listings.get(file.folders[0]) ?? [], reader);
	}

	nameTextures(scene);
	const unreadGroups = loadFormerAnimationGroups(settings.animationGroups, reader, reportSettings);
	resolveParents(editor, scene, reader);
	fillClusteredLights(editor, scene, settings.clusteredLight);
	separateIdentities(scene);
	await refreshBounds(scene, reader);
	rememberFiles(scene, reader);
	rememberMaterials(scene, materials);
	// A new scene has settings from its first save on.
	const { newScene, animationGroups: _, ...stored } = settings;
	reader.files.settings = {
		stored: newScene ? {} : { ...stored, ...(unreadGroups.length > 0 && { animationGroups: unreadGroups }) },
		said: serializeSceneSettings(editor, scene),
	};
}

/** Without its settings a folder is no scene; with damaged ones the objects still load. */
async function readSettings(reader: SceneReader): Promise<PlainRecord> {
	const [content] = await files.readMany([paths.join(reader.scenePath, "config.json")]);
	if (content instanceof Error) {
		throw content;
	}
	try {
		return reader.parse("config.json", content!);
	} catch (error) {
		const reason = error instanceof Error ? error.message : error;
		reader.fail("configuration", "config.json", `${reason}. The next save writes it anew and moves this version to the trash.`);
		return readFirstVersion(content!, reader);
	}
}

/** Of settings in conflict the ones above are as good as those below: the scene looks as it did on one of the sides. */
function readFirstVersion(content: Uint8Array, reader: SceneReader): PlainRecord {
	const text = chooseFirstVersion(decodeText(content));
	try {
		const record = reader.parse("config.json", new TextEncoder().encode(text));
		reader.files.digests.delete("config.json");
		return record;
	} catch {
		return {};
	}
}

/** Older scenes have them among the settings. The next save gives them files of their own. Answers those that stay there. */
function loadFormerAnimationGroups(records: unknown, reader: SceneReader, fail: (error: unknown) => void): unknown[] {
	return (Array.isArray(records) ? records : []).filter((record) => {
		try {
			const group = readAnimationGroup(record, reader.scene);
			if (group) {
				reader.add(group);
			}
			return !group;
		} catch (error) {
			fail(error);
			return true;
		}
	});
}
