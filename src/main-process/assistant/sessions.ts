import { randomUUID } from "node:crypto";
import { existsSync } from "node:fs";
import { dirname, join } from "node:path";
import type { ShellWindow } from "desktop-shell/main";
import { getAgent } from "../../tools/agents/index.ts";
import type { AgentRequest, PreparedAgent } from "../../tools/messages.ts";
import { reasonOf } from "../../tools/reason.ts";
import type { Application } from "../application.ts";
import { buildFolder } from "../application-folder.ts";
import { addAntigravityPlugin, removeAntigravityPlugin } from "./antigravity-plugin.ts";
import { getAgentEnvironment } from "./environment.ts";
import { toCommand } from "./run.ts";
import { createSessionFolder, removeSessionFolder, sweepSessionFolders, writePrivateFiles } from "./session-folder.ts";
import { installAssistantSkillsInProject } from "./skills.ts";

// What lies outside the project, or must outlive a page: pages may do neither.

interface Session {
	id: string;
	folder: string;
}

/** One a window. */
const sessions = new WeakMap<ShellWindow, Session>();
const watched = new WeakSet<ShellWindow>();

export function endAgentSession(window: ShellWindow): void {
	const session = sessions.get(window);
	if (session) {
		sessions.delete(window);
		removeSessionFolder(session.folder);
		removeAntigravityPlugin(session.id);
	}
}

function endWithPage(window: ShellWindow): void {
	if (!watched.has(window)) {
		watched.add(window);
		for (const event of ["loaded", "crashed", "closed"] as const) {
			window.on(event, () => endAgentSession(window));
		}
	}
}

/** Writes what an agent needs, and tells how it is started. The former session of the window ends. */
export function prepareAgent({ shownProjects }: Application, window: ShellWindow, request: AgentRequest): PreparedAgent {
	const projectFile = shownProjects.get(window);
	if (!projectFile) {
		throw new Error("No project is open.");
	}
	endAgentSession(window);
	endWithPage(window);
	const agent = getAgent(request.agent);
	const plugin = join(buildFolder, "assistant/plugin");
	const session = { id: randomUUID(), folder: createSessionFolder() };
	sessions.set(window, session);
	try {
		const given = {
			...request,
			folder: session.folder,
			bridge: { command: process.execPath, script: join(buildFolder, "mcp/index.js") },
			plugin: existsSync(plugin) ? plugin : null,
		};
		const { args, env, files = {} } = agent.getLaunch(given);
		writePrivateFiles(session.folder, files);
		if (agent.id === "antigravity") {
			addAntigravityPlugin(session.id, given);
		} else {
			removeAntigravityPlugin();
		}
		const notices = agent.id === "codex" && given.plugin ? installSkills(given.plugin, dirname(projectFile)) : [];
		return { ...toCommand(request.path, args), env: { ...getAgentEnvironment(), ...env }, notices };
	} catch (error) {
		endAgentSession(window);
		throw error;
	}
}

function installSkills(plugin: string, projectFolder: string): PreparedAgent["notices"] {
	try {
		return Object.entries(installAssistantSkillsInProject(plugin, projectFolder))
			.filter(([, outcome]) => outcome === "installed" || outcome === "updated")
			.map(([name, outcome]) => ({ level: "log", text: `AI assistant: skill "${name}" ${outcome} in ".agents/skills" of the project.` }));
	} catch (error) {
		return [{ level: "warn", text: `AI assistant: failed to install the skills of the editor in the project: ${reasonOf(error)}` }];
	}
}

/** At the start: what a killed application has left. */
export function sweepAgentSessions(): void {
	sweepSessionFolders();
	removeAntigravityPlugin();
}
