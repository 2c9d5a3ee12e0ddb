import { currentWindow, files, modules, paths, watchers } from "desktop-shell/page";
import type { EditorWindow } from "../editor/editor-window.ts";
import type { Editor } from "../editor/main.tsx";
import { projectConfiguration } from "./project-configuration.ts";
import { findCodeLocation, reasonOf } from "./reason.ts";
import { guardStart } from "./scripts/guard-script.ts";

/** What a plug-in's module exports. */
export interface EditorPlugin {
	/** Called each time the plug-in is loaded. */
	main: (editor: Editor) => void | Promise<void>;
	/** Waited for before the plug-in is loaded again, and when it is removed from the project. */
	close?: (editor: Editor) => void | Promise<void>;
	title?: string;
	description?: string;
}

export interface RequirePluginOptions {
	/** A local folder or file, or the name of an installed package. */
	pluginNameOrPath: string;
	/** The project file. */
	projectPath: string;
	noWatch?: boolean;
}

interface PluginWatcher {
	/** Changes are seen from then on. */
	ready: Promise<unknown>;
	close(): void;
}

/** Watchers of local plug-ins, by the plug-in's absolute path. */
export const pluginWatchers = new Map<string, PluginWatcher>();

/** Plug-ins that run in this window, by the path from which they were loaded. */
const runningPlugins = new Map<string, EditorPlugin>();

/** npm's grammar for package names; a version may follow. */
const packageName = /^((?:@[a-z0-9~-][a-z0-9._~-]*\/)?[a-z0-9~][a-z0-9._~-]*)(?:@[^@\s/\\]+)?$/i;

/** Changes come in bursts, since a compiler writes file after file. */
const reloadDelay = 3500;

/**
 * Finds a plug-in. It is local if the text is an absolute path, or one relative to the project that begins with "./" or "../".
 * Undefined if the text is neither that nor a package name.
 */
export function locatePlugin(nameOrPath: string, projectPath: string): { path: string; isLocal: boolean } | undefined {
	const folder = paths.dirname(projectPath);
	if (paths.isAbsolute(nameOrPath)) {
		return { path: paths.normalize(nameOrPath), isLocal: true };
	}
	if (/^\.\.?[/\\]/.test(nameOrPath)) {
		return { path: paths.join(folder, nameOrPath), isLocal: true };
	}
	const name = packageName.exec(nameOrPath)?.[1];
	return name ? { path: paths.join(folder, "node_modules", name), isLocal: false } : undefined;
}

/** Runs code of a plug-in, but doesn't let it hold up the window: it would do so at each opening of the project. Errors name the line in the plug-in, since its author sees nothing but the console. */
async function runPlugin<T>(run: () => T | Promise<T>): Promise<T> {
	try {
		return await guardStart(run);
	} catch (error) {
		const location = findCodeLocation(error);
		throw location ? new Error(`${reasonOf(error)} (${location})`, { cause: error }) : error;
	}
}

/**
 * Loads a plug-in and hands it the editor. Rejects when it can't be loaded or its `main` fails. A plug-in of a project
 * that is no longer open doesn't run.
 */
export async function requirePlugin(editor: EditorWindow, options: RequirePluginOptions): Promise<void> {
	const { pluginNameOrPath, projectPath, noWatch } = options;
	if (projectConfiguration.path !== projectPath) {
		return;
	}
	const found = locatePlugin(pluginNameOrPath, projectPath);
	if (!found) {
		throw new Error(`Invalid plugin. "${pluginNameOrPath}" is neither a folder nor the name of a package.`);
	}
	await currentWindow.allowPlugin(found.path);
	const plugin = await runPlugin(() => modules.require(found.path, projectPath) as EditorPlugin); // the contract of plug-ins
	try {
		if (typeof plugin?.main !== "function") {
			throw new Error(`Invalid plugin. "${pluginNameOrPath}" exports no function "main".`);
		}
		await runPlugin(() => plugin.main(editor as Editor)); // plug-ins get the whole window
	} catch (error) {
		// Its author mends that, and adds it again.
		await forgetCode(found.path);
		throw error;
	}
	if (projectConfiguration.path !== projectPath) {
		await plugin.close?.(editor as Editor);
		return;
	}
	runningPlugins.set(found.path, plugin);

	const { console } = editor.layout;
	console.log(`Loaded plugin ${found.isLocal ? "from local drive " : ""}"${plugin.title ?? pluginNameOrPath}"`);
	if (found.isLocal && !noWatch) {
		watchPlugin(editor, found.path, options);
	}
}

/** Modules are cached by their real paths, and a plug-in's folder is often a link to its sources. */
async function forgetCode(path: string): Promise<void> {
	modules.forget(await files.realPath(path).catch(() => path)); // it may be gone
}

/** Runs the version that the plug-in's files hold now. */
export async function reloadPlugin(editor: EditorWindow, options: RequirePluginOptions, isWanted = () => true): Promise<void> {
	const plugin = locatePlugin(options.pluginNameOrPath, options.projectPath);
	if (!plugin) {
		return;
	}
	await closeOrReport(editor, plugin.path);
	await forgetCode(plugin.path);
	if (isWanted()) {
		await requirePlugin(editor, { ...options, noWatch: true });
	}
}

/** Loads a local plug-in again, once per burst of changes to its files. `pluginPath` is absolute. */
export function watchPlugin(editor: EditorWindow, pluginPath: string, options: RequirePluginOptions): void {
	const { console } = editor.layout;
	const name = `"${options.pluginNameOrPath}"`;
	let timer: ReturnType<typeof setTimeout> | undefined;

	const reload = async () => {
		console.log(`Reloading plugin ${name}...`);
		try {
			await reloadPlugin(editor, options, () => pluginWatchers.get(pluginPath) === watcher);
		} catch (error) {
			console.error(`Failed to reload plugin ${name}: ${reasonOf(error)}`);
		}
	};

	// Some builds empty their folder first: then files come back, and none has changed.
	const watched = watchers.watch(
		pluginPath,
		{ recursive: true, events: ["add", "change"], ignore: ["**/node_modules/**", "**/.git/**"] },
		() => {
			console.log(`Changes detected for plugin ${name}...`);
			clearTimeout(timer);
			timer = setTimeout(() => void reload(), reloadDelay);
		},
		(error) => {
			console.error("An error occured, failed to watch plugin for changes.");
			console.error(error.message);
		},
	);
	const watcher: PluginWatcher = {
		ready: watched.ready,
		close() {
			clearTimeout(timer);
			watched.close();
		},
	};
	pluginWatchers.get(pluginPath)?.close();
	pluginWatchers.set(pluginPath, watcher);
}

async function closeRunning(editor: EditorWindow, path: string): Promise<void> {
	const plugin = runningPlugins.get(path);
	runningPlugins.delete(path);
	await runPlugin(() => plugin?.close?.(editor as Editor));
}

/** A plug-in that fails to close must not stop anything else: neither its fixed version nor another project. */
async function closeOrReport(editor: EditorWindow, path: string): Promise<void> {
	try {
		await closeRunning(editor, path);
	} catch (error) {
		editor.layout.console.error(`Failed to close plugin "${path}": ${reasonOf(error)}`);
	}
}

/** The user takes a plug-in out of the project. Rejects when its `close` fails. */
export async function closePlugin(editor: EditorWindow, { pluginNameOrPath, projectPath }: RequirePluginOptions): Promise<void> {
	const pathOf = (nameOrPath: string) => locatePlugin(nameOrPath, projectPath)?.path;
	const path = pathOf(pluginNameOrPath);
	if (!path) {
		return;
	}
	// The list may contain it twice; then its files are still watched.
	if (editor.state.plugins.filter((other) => pathOf(other) === path).length < 2) {
		pluginWatchers.get(path)?.close();
		pluginWatchers.delete(path);
	}
	await closeRunning(editor, path).finally(() => forgetCode(path));
}

/** Before another project opens in this window. */
export async function closeAllPlugins(editor: EditorWindow): Promise<void> {
	for (const watcher of pluginWatchers.values()) {
		watcher.close();
	}
	pluginWatchers.clear();
	for (const path of [...runningPlugins.keys()]) {
		await closeOrReport(editor, path);
	}
}
