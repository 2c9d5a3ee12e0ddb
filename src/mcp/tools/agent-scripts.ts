import { files, modules, paths } from "desktop-shell/page";
import type { Scene } from "korvale";
import type { Editor } from "../../editor/main.tsx";
import {
	agentDataDirectoryName,
	agentDataMarkerName,
	getAgentDataDirectory,
	getAgentScriptsBuildDirectory,
} from "../../project/agent-data.ts";
import { followNewCasters } from "../../tools/light/casters.ts";
import { projectConfiguration } from "../../tools/project-configuration.ts";
import { withProjectLock } from "../../tools/project-lock.ts";
import { compileScript } from "../../tools/scripts/compile-script.ts";
import { guardScript, nameLine } from "../../tools/scripts/guard-script.ts";
import { createOwnPromise } from "../../tools/scripts/own-promise.ts";
import type { agentScriptsTools } from "../descriptions/agent-scripts.ts";
import { editorReference } from "../editor-reference.ts";
import type { HandlersOf } from "../handler.ts";
import { findInProject, getProjectFolder, resolveProjectPath } from "../project.ts";
import { checkIsOpen, refreshPanels, tellChanged } from "../show.ts";
import { requireTrust } from "../trust.ts";

/** The path of a script in the project. */
async function resolveAgentScriptPath(name: unknown): Promise<string> {
	getProjectFolder();
	const given = typeof name === "string" ? name.replaceAll("\\", "/").replace(/^\.?\/+/, "") : "";
	if (!given || given.includes("..")) {
		throw new Error(`Invalid agent script name: "${name}". Use a simple name like "forest.js" (optionally in subfolders, no "..").`);
	}
	const path = `${agentDataDirectoryName}/${given}${given.endsWith(".js") ? "" : ".js"}`;
	await resolveProjectPath(path, agentDataDirectoryName);
	return path;
}

async function write(path: string, content: unknown): Promise<void> {
	if (typeof content !== "string") {
		throw new Error("`content` (the JavaScript source of the script) is required.");
	}
	const folder = getAgentDataDirectory(projectConfiguration.path!); // a project is open
	if (!(await files.exists(folder))) {
		await files.createFolder(folder);
		await files.claim(paths.join(folder, agentDataMarkerName), "");
		await files.claim(paths.join(folder, ".gitignore"), "*\n"); // agents may also commit what they have made
	}
	const absolute = paths.join(getProjectFolder(), path);
	await files.createFolder(paths.dirname(absolute));
	await files.write(absolute, content);
}

type Task = (...values: unknown[]) => unknown;

/**
 * The functions by which a script waits: its own timers and promises, which stop once the request is aborted. The script then
 * ends at its next wait. Only what it has added to the engine, such as an observer of each frame, goes on.
 */
const createWaits = (signal?: AbortSignal, scene?: Scene) => {
	const whileWanted =
		(task: Task) =>
		(...values: unknown[]) =>
			signal?.aborted || task(...values);
	return {
		Promise: createOwnPromise(() => signal?.aborted === true),
		setTimeout: (task: Task, ...rest: [number?, ...unknown[]]) => setTimeout(whileWanted(task), ...rest),
		setImmediate: (task: Task, ...rest: unknown[]) => setTimeout(whileWanted(task), 0, ...rest),
		requestAnimationFrame(task: Task) {
			// A viewport that renders on demand would skip most of the frames for which the script waits.
			scene?.getEngine().wake();
			return requestAnimationFrame(whileWanted(task));
		},
		setInterval(task: Task, ...rest: [number?, ...unknown[]]) {
			const id = setInterval((...values) => (signal?.aborted ? clearInterval(id) : task(...values)), ...rest);
			return id;
		},
	};
};

/** "window.setTimeout" and so on → the script's own. */
const plainNames = Object.fromEntries(
	Object.keys(createWaits()).flatMap((name) => ["window", "globalThis", "self", "global"].map((owner) => [`${owner}.${name}`, name])),
);

/** The compiled script is as deep in its folder as its source, so that no two scripts share a file. */
async function compile(path: string): Promise<string> {
	const name = path.slice(agentDataDirectoryName.length + 1).replace(/\.js$/, ".cjs");
	const outfile = paths.join(getAgentScriptsBuildDirectory(projectConfiguration.path!), name); // a project is open
	await files.createFolder(paths.dirname(outfile));
	await compileScript({ entryPoints: [paths.join(getProjectFolder(), path)], outfile, define: plainNames, ownPromise: true });
	return outfile;
}

type Main = (editor: Editor) => unknown;

function loadMain(compiled: string, scene: Scene, signal: AbortSignal | undefined): Main {
	const { main } = modules.requireAnew(compiled, createWaits(signal, scene)) as { main?: unknown }; // whatever the script exports
	if (typeof main !== "function") {
		throw new Error('The script must export a "main" function: export function main(editor) { ... }');
	}
	return main as Main;
}

async function run<T>(compiled: string, work: () => T, signal: AbortSignal | undefined): Promise<Awaited<T>> {
	try {
		return await guardScript(work, signal);
	} catch (error) {
		throw nameLine(compiled, error);
	}
}

export const agentScriptsHandlers: HandlersOf<typeof agentScriptsTools> = {
	get_editor_api: () => ({ reference: editorReference }),

	async write_agent_script(_scene, { name, content }) {
		const path = await resolveAgentScriptPath(name);
		await write(path, content);
		return { path };
	},

	async run_agent_script(scene, { name, content }, { editor, signal }) {
		getProjectFolder();
		if (!name && content === undefined) {
			throw new Error("Provide a script `name` to run, or inline `content` to write-and-run.");
		}
		const path = await resolveAgentScriptPath(name || "agent-script.js");
		if (content === undefined && !(await files.exists(paths.join(getProjectFolder(), path)))) {
			throw new Error(`Agent script not found: ${path}. Write it first with write_agent_script.`);
		}
		await requireTrust();
		// One after another, in all windows: scripts without a name share one file. They run at the same time.
		const { compiled, main } = await withProjectLock(getProjectFolder(), "agents' scripts", async () => {
			signal?.throwIfAborted();
			if (content !== undefined) {
				await write(path, content);
			}
			const compiled = await compile(path);
			checkIsOpen(editor, scene);
			return { compiled, main: await run(compiled, () => loadMain(compiled, scene, signal), signal) };
		});
		checkIsOpen(editor, scene);
		// Objects stay in the scene, unsaved, even if the script that made them failed or was cancelled.
		const castShadows = followNewCasters(scene);
		const result = await run(compiled, () => main(editor), signal).finally(() => {
			castShadows();
			tellChanged();
		});
		await refreshPanels(editor);
		return { ran: true, script: path, result: ["string", "number", "boolean"].includes(typeof result) ? result : null };
	},

	async list_agent_scripts() {
		const folder = paths.join(getProjectFolder(), agentDataDirectoryName);
		const found = (await files.exists(folder)) ? await findInProject(folder, [".js"], { nodir: true }) : [];
		return { scripts: found.map((path) => ({ name: paths.basename(path), path: `${agentDataDirectoryName}/${path}` })) };
	},
};
