import { files, paths } from "desktop-shell/page";
import { CancellationToken, type PackOptions } from "korvale-editor-cli";
import { isExportedAsset } from "../../assets/index.ts";
import type { EditorWindow } from "../../editor/editor-window.ts";
import { lfsCommand } from "../../kinds/files/data-files.ts";
import { reasonOf } from "../../tools/reason.ts";
import { copyAssets, exportSceneForGame } from "../export/export.ts";
import { getExportedName, getExportFolder, getGamePath, removeExportedScene } from "../export/exported-scene.ts";
import { FileStates } from "../export/file-states.ts";
import { findOutdatedGames, noteGame, removeGoneGames } from "../export/outdated-games.ts";
import { handleExportScripts } from "../export/scripts.ts";
import { findScenes } from "../find-scenes.ts";
import { listFiles } from "../list-files.ts";
import { fillScene } from "../load/scene.ts";
import { SceneReader } from "../load/scene-reader.ts";
import { findPresent } from "../moves/asset-moves.ts";
import { replaceDecals } from "../save/merged-decals.ts";
import { createBackgroundWindow } from "./background-window.ts";

// Makes the files of the whole game: all scenes of the project as they were saved last, their assets and the index of their
// scripts. Each scene is read on its own, beside the one that is open, and exported like that.

/** The scenes' share of the whole work, in percent. */
const scenesShare = 50;

const noProgress = { step() {}, setName() {} };

/** What a game lacks as a whole, in messages. */
interface Lacking {
	/** Their games are those of former versions, or missing. */
	scenes: string[];
	/** Scripts that are gone, and what scenes need of Git LFS. */
	files: string[];
}

/** Returns a message for each failure. One doesn't stop the others. Rejects when it was canceled. */
export async function packProject(
	editor: EditorWindow,
	projectFolder: string,
	options: PackOptions = {},
	lacking: Lacking = { scenes: [], files: [] },
): Promise<string[]> {
	const { cancellationToken: token = new CancellationToken(), onProgress = () => {}, onStepChanged = () => {} } = options;
	const failures: string[] = [];
	const { scenes, leftOut } = await findScenes(projectFolder);
	const names = new Map<string, string>();
	const outdated = new Set((await findOutdatedGames(projectFolder, options)).values());
	for (const [index, scenePath] of scenes.entries()) {
		token.check();
		const title = paths.relative(projectFolder, scenePath);
		if (outdated.has(scenePath)) {
			onStepChanged("scenes", { message: `${title} (${index + 1} of ${scenes.length})` });
		}
		const name = getExportedName(scenePath);
		const twin = names.get(name);
		names.set(name, title);
		try {
			if (twin) {
				throw new Error(`its game file would replace that of "${twin}". Give one of them another name.`);
			}
			if (outdated.has(scenePath)) {
				const reasons = await packScene(editor, projectFolder, scenePath, options);
				failures.push(...reasons);
				lacking.files.push(...reasons.filter((reason) => reason.includes(lfsCommand)));
			}
		} catch (error) {
			const reason = `"${title}" was not generated: ${reasonOf(error)}`;
			editor.layout.console.error(reason);
			failures.push(reason);
			if (!twin) {
				lacking.scenes.push(reason);
			}
		}
		await tellManyFiles(editor, projectFolder, scenePath);
		onProgress(((index + 1) / scenes.length) * scenesShare);
	}
	token.check();
	for (const scenePath of leftOut) {
		// Every save exports its scene, even one that is kept out of the game.
		await removeExportedScene(projectFolder, scenePath, scenes);
	}
	await removeGoneGames(projectFolder, [...scenes, ...leftOut]);
	onStepChanged("scenes", { message: `${scenes.length} ${scenes.length === 1 ? "scene" : "scenes"} generated`, success: true });

	onStepChanged("scripts", { message: "Collecting scripts" });
	lacking.files.push(...(await handleExportScripts(editor)));
	onStepChanged("scripts", { message: "Scripts collected", success: true });

	onStepChanged("assets", { message: options.optimize ? "Copying and optimizing assets" : "Copying assets" });
	const show = (done: number) => onProgress(scenesShare + done * (100 - scenesShare));
	const pointers: string[] = [];
	const areAssetsComplete = await copyAssets(editor, projectFolder, options, show, pointers);
	token.check();
	const named = await listNamedAssets(projectFolder, scenes);
	for (const name of pointers.filter((name) => named.has(name))) {
		lacking.files.push(`"${name}" is still in Git LFS, and scenes need it: run "${lfsCommand}" first.`);
	}
	const isPresent = await findPresent(getExportFolder(projectFolder), named.keys());
	for (const [name, scene] of named) {
		if (isExportedAsset(name) && !isPresent(name)) {
			editor.layout.console.warn(`"${scene}" lacks "${name}", which doesn't exist or was moved.`);
		}
	}
	if (!areAssetsComplete) {
		failures.push("Some assets could not be copied. See the console.");
	}
	onProgress(100);
	onStepChanged("assets", { message: "Assets copied", success: true });
	return failures;
}

/** Web servers send a few files at a time, so that players would wait for half a minute and more. */
const manyFiles = 500;

async function tellManyFiles({ layout }: EditorWindow, projectFolder: string, scenePath: string): Promise<void> {
	const { size } = await listFiles(paths.join(getExportFolder(projectFolder), getExportedName(scenePath)));
	if (size > manyFiles) {
		layout.console.warn(
			`"${paths.relative(projectFolder, scenePath)}" has its vertices in ${size} files, which take long to load from a web server. "Merge geometries" makes one of them.`,
		);
	}
}

/** The assets that the games of these scenes name, each with one scene that does. */
async function listNamedAssets(projectFolder: string, scenes: readonly string[]): Promise<Map<string, string>> {
	const named = new Map<string, string>();
	for (const scenePath of scenes) {
		const game = await files.readText(getGamePath(projectFolder, scenePath)).catch(() => "");
		for (const [, name] of game.matchAll(/"(assets\/[^"\\]+)/g)) {
			named.set(name!, paths.relative(projectFolder, scenePath));
		}
	}
	return named;
}

/** Returns what its game lacks; the console names it, too. */
export async function packScene(
	editor: EditorWindow,
	projectFolder: string,
	scenePath: string,
	options: PackOptions = {},
): Promise<string[]> {
	const failures: string[] = [];
	const title = paths.relative(projectFolder, scenePath);
	const window = createBackgroundWindow(editor, (message) => {
		const reason = `"${title}": ${message}`;
		editor.layout.console.error(reason);
		failures.push(reason);
	});
	const { preview } = window.layout;
	const scene = preview.scene!;
	try {
		const states = await new FileStates(projectFolder).read(scenePath);
		await fillScene(window, new SceneReader(window, scene, projectFolder, scenePath, noProgress));
		preview.loadedScenePath = scenePath;
		if (options.mergeDecals) {
			replaceDecals(scene);
		}
		const game = await exportSceneForGame(window, projectFolder, scenePath, options);
		if (game) {
			await noteGame(scenePath, states, { ...game, isComplete: game.isComplete && failures.length === 0 });
		}
		return failures;
	} finally {
		preview.engine?.dispose();
	}
}
