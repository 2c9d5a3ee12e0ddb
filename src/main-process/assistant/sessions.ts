import { randomUUID } from "node:crypto";
import { existsSync } from "node:fs";
import { delimiter, dirname, join } from "node:path";
import { type ShellWindow, toCommand } from "desktop-shell/main";
import type { Agent, AgentExecutable } from "../../tools/agents/agent.ts";
import { getAgent } from "../../tools/agents/index.ts";
import type { AgentRequest, PreparedAgent } from "../../tools/messages.ts";
import { reasonOf } from "../../tools/reason.ts";
import type { Application } from "../application.ts";
import { buildFolder } from "../application-folder.ts";
import { getAgentEnvironment } from "./environment.ts";
import { findExecutable } from "./search.ts";
import { createSessionFolder, removeSessionFolder, sweepSessionFolders, writePrivateFiles } from "./session-folder.ts";
import { installAssistantSkillsInProject } from "./skills.ts";
import { addUserPlugin, removeUserPlugins } from "./user-plugin.ts";

// Agents need files outside the project, and files that are removed when a page ends. Pages can do neither.

/** A window's session with an agent. It begins with the search for the program, and a new one ends the previous one. */
interface Session {
	id: string;
	search: AbortController;
	folder?: string;
}

const sessions = new WeakMap<ShellWindow, Session>();
const watched = new WeakSet<ShellWindow>();

export function endAgentSession(window: ShellWindow): void {
	const session = sessions.get(window);
	if (session) {
		sessions.delete(window);
		session.search.abort();
		if (session.folder) {
			removeSessionFolder(session.folder);
			removeUserPlugins((_owner, sessionId) => sessionId !== session.id);
		}
	}
}

function startSession(window: ShellWindow): Session {
	endAgentSession(window);
	const session = { id: randomUUID(), search: new AbortController() };
	sessions.set(window, session);
	if (!watched.has(window)) {
		watched.add(window);
		for (const event of ["loaded", "crashed", "closed"] as const) {
			window.on(event, () => endAgentSession(window));
		}
	}
	return session;
}

export async function findAgent(
	{ shell, searchPath }: Application,
	window: ShellWindow,
	agent: string,
	customPath: string | null,
): Promise<AgentExecutable | null> {
	const { signal } = startSession(window).search;
	// Agents may be scripts whose interpreter is only on the search path of the user's shell.
	await searchPath;
	return findExecutable(getAgent(agent), customPath, { signal, watch: (id) => shell.watchProcess(id) });
}

/** Writes the files that an agent needs, and returns how to start it. The window's previous session ends. */
export function prepareAgent({ shownProjects }: Application, window: ShellWindow, request: AgentRequest): PreparedAgent {
	const projectFile = shownProjects.get(window);
	if (!projectFile) {
		throw new Error("No project is open.");
	}
	const session = startSession(window);
	const agent = getAgent(request.agent);
	const plugin = join(buildFolder, "assistant/plugin");
	try {
		session.folder = createSessionFolder();
		const given = {
			...request,
			platform: process.platform,
			folder: session.folder,
			bridge: { command: process.execPath, script: join(buildFolder, "mcp/index.js") },
			plugin: existsSync(plugin) ? plugin : null,
		};
		const { args, env, files = {} } = agent.getLaunch(given);
		writePrivateFiles(session.folder, files);
		removeUserPlugins();
		addUserPlugin(agent, session.id, given);
		const notices = [...checkReporter(agent), ...installSkills(agent, given.plugin, dirname(projectFile))];
		return { ...toCommand(request.path, args), env: { ...getAgentEnvironment(), ...env }, notices };
	} catch (error) {
		endAgentSession(window);
		throw error;
	}
}

/** part of Windows */
function checkReporter({ name, userPlugin }: Agent): PreparedAgent["notices"] {
	const reporter = userPlugin?.reporter;
	const isThere = (folder: string) => existsSync(join(folder, reporter!)); // only called if it exists
	if (!reporter || process.platform === "win32" || process.env.PATH?.split(delimiter).some(isThere)) {
		return [];
	}
	const text = `AI assistant: the program "${reporter}" is missing. ${name} works without it, but the editor can't tell when it has finished or needs you.`;
	return [{ level: "warn", text }];
}

function installSkills({ skillsFolder }: Agent, plugin: string | null, projectFolder: string): PreparedAgent["notices"] {
	if (!skillsFolder || !plugin) {
		return [];
	}
	try {
		return Object.entries(installAssistantSkillsInProject(plugin, projectFolder, skillsFolder))
			.filter(([, outcome]) => outcome === "installed" || outcome === "updated")
			.map(([name, outcome]) => ({ level: "log", text: `AI assistant: skill "${name}" ${outcome} in "${skillsFolder}" of the project.` }));
	} catch (error) {
		return [{ level: "warn", text: `AI assistant: failed to install the skills of the editor in the project: ${reasonOf(error)}` }];
	}
}

/** At the start, removes what a killed application has left. */
export function sweepAgentSessions(): void {
	sweepSessionFolders();
	// An old process id may be this process's own by now.
	removeUserPlugins((owner) => owner !== process.pid);
}
