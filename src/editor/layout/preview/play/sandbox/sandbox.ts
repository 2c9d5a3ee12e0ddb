import { paths } from "desktop-shell/page";
import { temporaryDirectoryName } from "../../../../../tools/project.ts";
import type { EditorWindow } from "../../../../editor-window.ts";
import type { GameSources } from "../game-sources.ts";
import { echoConsole, echoUncaughtErrors } from "./console.tsx";
import { keepEngine, keepObservers, watchLoops } from "./engine.ts";
import { keepElements, keepPageEvents, keepSources, keepTimers, placeElements } from "./page.ts";
import type { EarlyFile, GameControl, Sandbox } from "./replace.ts";
import { leadRequests, leadTextures } from "./requests.ts";
import { keepLook, keepStorage, keepTitle, keepWindow } from "./window.ts";

/*
 * A game runs in the editor's page, on the editor's engine. While it does, the sandbox stands between them: it leads the game's
 * requests to the project's files, shows its console in the panel, and takes back all that the game has begun when it ends.
 * Each part replaces something for the while and says how that is put back.
 */

let sandbox: Sandbox | null = null;

/** Call it before any code of the game is loaded. */
export function applyOverrides(editor: EditorWindow, sources: GameSources, control: GameControl, early?: EarlyFile): void {
	restorePlayOverrides();
	const projectFolder = paths.dirname(editor.state.projectPath!);
	const codeFolder = paths.join(projectFolder, temporaryDirectoryName, "play");
	sandbox = { editor, control, early, projectFolder, codeFolder, sources, restore: [] };
	for (const part of [
		keepPageEvents,
		keepObservers,
		keepTimers,
		keepElements,
		placeElements,
		leadRequests,
		keepSources,
		keepWindow,
		keepLook,
		keepTitle,
		keepStorage,
		leadTextures,
		keepEngine,
		watchLoops,
		echoConsole,
		echoUncaughtErrors,
	]) {
		part(sandbox);
	}
}

/** Takes back whatever the game has done to the page. Without a game it changes nothing. */
export function restorePlayOverrides(): void {
	const ended = sandbox;
	sandbox = null;
	for (const restore of ended?.restore.reverse() ?? []) {
		try {
			restore();
		} catch (error) {
			console.error("A part of the game could not be ended.", error);
		}
	}
}
