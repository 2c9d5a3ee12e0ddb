/*
 * Sets up a window with just as much of an editor as plug-ins need here, and puts it on
 * `globalThis.shell` beside the functions for scripts and plug-ins, where tests call them. What
 * the editor's console and `onConsoleLineObservable` report is gathered in one array, in order of
 * arrival.
 */
import { modules } from "desktop-shell/page";
import * as korvale from "korvale";
import type { Editor } from "../editor/main.tsx";
import { onConsoleLineObservable } from "./console-lines.ts";
import { closePlugin, pluginWatchers, requirePlugin } from "./plugin.ts";
import { projectConfiguration } from "./project-configuration.ts";
import { compileScript, compileScriptFromAssets } from "./scripts/compile-script.ts";
import { tellUncaughtErrors } from "./uncaught-errors.ts";

// A window with an editor of a console and a list of plug-ins: what code from outside needs to run.

const lines: string[] = [];
const log = (text: string) => void lines.push(text);

export const editor = {
	layout: { console: { log, error: (text: string) => log(`error: ${text}`) } },
	state: { plugins: [] as string[] },
	seen: [] as string[],
};
onConsoleLineObservable.add(({ level, text }) => log(`${level}: ${text}`));
tellUncaughtErrors();
const asEditor = editor as unknown as Editor; // as much of it as these tests use

// Hands out the page's own engine, so that classes are identical on both sides. "korvale" and
// "korvale/x" match by their first segment; undefined leaves other requests to other means.
modules.addProvider((request) => (request.split("/")[0] === "korvale" ? korvale : undefined));

Object.assign(globalThis, {
	shell: {
		modules,
		korvale,
		compileScript,
		compileScriptFromAssets,
		editor,
		lines,
		pluginWatchers,
		// `requirePlugin` returns without loading unless its project path equals this one.
		open(path: string | null) {
			projectConfiguration.path = path;
		},
		requirePlugin: async (pluginNameOrPath: string, projectPath: string) =>
			void (await requirePlugin(asEditor, { pluginNameOrPath, projectPath })),
		closePlugin: (pluginNameOrPath: string, projectPath: string) => closePlugin(asEditor, { pluginNameOrPath, projectPath }),
	},
});
