import { type PageWindow, paths } from "desktop-shell/page";
import type { GameSources } from "../../../../../tools/scripts/game-sources.ts";
import type { EditorWindow } from "../../../../editor-window.ts";
import { recognizeAsyncFunctions } from "./async-functions.ts";
import { echoConsole, echoUncaughtErrors, tellRefusals } from "./console.tsx";
import { keepClasses, keepEngine, keepObservers, watchLoops } from "./engine.ts";
import { giveHelpers, giveStorage, keepWindow, openFrame, passEvents, shareClasses, showInFrame } from "./frame.ts";
import { limitMessages } from "./messages.ts";
import type { EarlyFile, GameControl, Sandbox } from "./replace.ts";
import { leadRequests, leadTextures } from "./requests.ts";

/*
 * A game has a page of its own, but shares the editor's engine. The sandbox leads the game's requests to the project's files, shows
 * its console in the panel, and takes back what the game has changed in the engine when it ends. Each part replaces something for
 * the while and says how that is put back.
 */

let restore: Sandbox["restore"] = [];

/** Call it before any code of the game is loaded. Resolves with the game's page; never if the game ends before that is there. */
export async function applyOverrides(
	editor: EditorWindow,
	sources: GameSources,
	control: GameControl,
	early?: EarlyFile,
): Promise<PageWindow> {
	restorePlayOverrides();
	const engine = editor.layout.preview.engine!; // a scene is open
	const canvas = engine.ownCanvas as HTMLCanvasElement; // the viewport's is on the page
	const { frame, loaded } = openFrame(canvas);
	restore = [() => frame.remove()];
	await loaded;
	const page = frame.contentWindow as PageWindow; // of our own origin
	const projectFolder = paths.dirname(editor.state.projectPath!);
	const sandbox = { editor, control, early, projectFolder, sources, engine, canvas, page, restore };
	for (const part of [
		keepWindow,
		passEvents,
		limitMessages,
		giveHelpers,
		recognizeAsyncFunctions,
		shareClasses,
		giveStorage,
		keepClasses,
		keepObservers,
		keepEngine,
		showInFrame,
		leadRequests,
		leadTextures,
		watchLoops,
		echoConsole,
		echoUncaughtErrors,
		tellRefusals,
	]) {
		part(sandbox);
	}
	return page;
}

/** Takes back whatever the game has done to the engine. Without a game it changes nothing. */
export function restorePlayOverrides(): void {
	for (const put of restore.splice(0).reverse()) {
		try {
			put();
		} catch (error) {
			console.error("A part of the game could not be ended.", error);
		}
	}
}
