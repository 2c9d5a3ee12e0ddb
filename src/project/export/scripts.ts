import { parseJson } from "desktop-shell/json";
import { files, paths } from "desktop-shell/page";
import type { Scene } from "korvale";
import { createScriptIndex, findScripts, type ScriptAttachment, scriptIndexMark, selectScripts } from "korvale-editor-cli";
import type { EditorWindow } from "../../editor/editor-window.ts";
import { reasonOf } from "../../tools/reason.ts";
import { listContents } from "../../tools/scene/contents.ts";
import { listFiles } from "../list-files.ts";
import { findMovedPaths } from "../moves/asset-moves.ts";
import { replaceMovedPaths } from "../moves/rewrite/replace-paths.ts";
import { replaceOthers } from "../replace-others.ts";
import { toState } from "./file-states.ts";

/**
 * Writes the project's "src/scripts.ts", which imports the scripts of all scenes for the game. Missing scripts are left out and
 * reported in the console; the messages are returned. `isSave`: quietly keeps an index that is there up to date.
 */
export async function handleExportScripts(editor: EditorWindow, debugMode = false, isSave = false): Promise<string[]> {
	const { projectPath, lastOpenedScenePath } = editor.state;
	const { scene, loadedScenePath } = editor.layout.preview;
	const { console } = editor.layout;
	const projectFolder = paths.dirname(projectPath!); // only an open project is exported
	const sources = paths.join(projectFolder, "src");

	// For the open scene, use its present state, even if it isn't saved. If it could not be loaded, its scripts are only known
	// from its files.
	const isLive = scene !== undefined && loadedScenePath === lastOpenedScenePath;
	const live = isLive ? readLiveScripts(scene) : [];
	// Objects of a linked scene are found several times: in each link, and in its files.
	const told = new Set<string>();
	const select = (scripts: ScriptAttachment[]) =>
		selectScripts(scripts, {
			debugMode,
			exists: (key) => files.exists(paths.join(sources, key)),
			onMissing({ key, owner }) {
				const message = `Processing "${owner}". Script '${key}' doesn't exist or was moved in the project. Please fix the issue before generating scene.`;
				if (!told.has(message) && !isSave) {
					told.add(message);
					editor.layout.selectTab("console");
					console.error(message);
				}
			},
		});
	const path = paths.join(sources, "scripts.ts");
	const present = await files.readText(path).catch(() => "");
	const isListed = (key: string) => present.includes(`${JSON.stringify(key)}: `);
	// To make the list, all files of all scenes are read: too much for each save.
	if (isSave && (!present.includes(scriptIndexMark) || (await select(live)).every(isListed))) {
		return [];
	}
	const stored = await readStoredScripts(editor, projectFolder, isLive ? lastOpenedScenePath : null);
	// Closed scenes have the names of their last save, and so have games that were made then.
	const moves = await findMovedPaths(projectFolder);
	const renamed = new Map<string, string>();
	const followMove = (script: ScriptAttachment): ScriptAttachment => {
		const key = replaceMovedPaths(script.key, moves);
		key !== script.key && renamed.set(script.key, key);
		return { ...script, key };
	};
	const text = createScriptIndex(await select([...live, ...stored.map(followMove)]), renamed);
	// Don't write the file without a change, since a running game restarts when its sources change.
	if (present === text) {
		return [...told];
	}
	await files.createFolder(sources);
	if (!present.trim() || present.includes(scriptIndexMark)) {
		await files.write(path, text);
		return [...told];
	}
	const reason = `The list of all scripts takes the place of your own "src/scripts.ts"`;
	await replaceOthers(path, text, reason);
	console.warn(`${reason}, which is in the trash now. Put it back under another name.`);
	return [...told];
}

function readLiveScripts(scene: Scene): ScriptAttachment[] {
	// This includes the sprites of disabled nodes, which the game may enable.
	return [scene, ...listContents(scene)].flatMap((object) => {
		const { name, metadata } = object as { name?: string; metadata?: unknown };
		return findScripts(metadata, object === scene ? "currentScene" : (name ?? ""));
	});
}

/** The scripts in each file of a scene when it was last read, with its state at that time. */
const knownFiles = new Map<string, { state: string; scripts: ScriptAttachment[] }>();

/** The scripts of all scenes except for the open one. Files that can't be read are reported and skipped. */
async function readStoredScripts(editor: EditorWindow, projectFolder: string, openScene: string | null): Promise<ScriptAttachment[]> {
	const assets = paths.join(projectFolder, "assets");
	const open = openScene && `${paths.relative(assets, openScene)}/`;
	const sceneFiles = [...(await listFiles(assets))].filter(
		([name]) => /\.scene\/.*\.json$/i.test(name) && !(open && name.startsWith(open)) && !/(^|\/)(decals|attributes)\.json$/.test(name),
	);
	const changed = sceneFiles.filter(([name, info]) => knownFiles.get(paths.join(assets, name))?.state !== toState(info));
	const contents = await files.readMany(changed.map(([name]) => paths.join(assets, name)));
	const decoder = new TextDecoder();
	for (const [index, [name, info]] of changed.entries()) {
		const content = contents[index]!;
		try {
			if (content instanceof Error) {
				throw content;
			}
			const text = decoder.decode(content);
			const sceneName = paths.basename(name.slice(0, name.lastIndexOf(".scene/") + ".scene".length));
			const scripts = text.includes('"scripts"') ? findScripts(parseJson(text), sceneName) : [];
			knownFiles.set(paths.join(assets, name), { state: toState(info), scripts });
		} catch (error) {
			knownFiles.delete(paths.join(assets, name));
			editor.layout.console.error(`The scripts in "assets/${name}" can't be read: ${reasonOf(error)}`);
		}
	}
	return sceneFiles.flatMap(([name]) => knownFiles.get(paths.join(assets, name))?.scripts ?? []);
}
