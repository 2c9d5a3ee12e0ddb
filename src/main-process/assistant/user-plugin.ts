import { cpSync, existsSync, mkdirSync, readdirSync, readFileSync, renameSync, rmSync, writeFileSync } from "node:fs";
import { homedir } from "node:os";
import { dirname, join } from "node:path";
import type { Agent, AgentSession, UserPlugin } from "../../tools/agents/agent.ts";
import { agents } from "../../tools/agents/index.ts";
import { isRunning } from "./session-folder.ts";
import { getSkillHash } from "./skills.ts";

/*
 * A plug-in of the editor among the user's own. It contains no secrets: URLs and tokens are in the environment of the agents that
 * the editor starts. All windows share it, and a file for each session records that it still needs the plug-in.
 */

const folderOf = ({ folder, name }: UserPlugin, home: string) => join(home, folder, name);
const sessionsOf = (folder: string) => join(folder, ".sessions");

function isOurs(plugin: UserPlugin, folder: string): boolean {
	try {
		return JSON.parse(readFileSync(join(folder, "plugin.json"), "utf8")).description === plugin.description;
	} catch {
		return false;
	}
}

/** Written completely or not at all, and only if the content is new: an agent of another window may be reading it. */
function write(folder: string, name: string, content: unknown): void {
	const path = join(folder, name);
	const text = JSON.stringify(content, null, "\t");
	if (!existsSync(path) || readFileSync(path, "utf8") !== text) {
		// Prepared beside the plug-in's folder. A folder with an incomplete file would be taken for another program's.
		const temporary = join(dirname(folder), `.korvale-${name}`);
		writeFileSync(temporary, text);
		renameSync(temporary, path);
	}
}

function copySkills(source: string, target: string): void {
	if (existsSync(source) && !(existsSync(target) && getSkillHash(source) === getSkillHash(target))) {
		rmSync(target, { recursive: true, force: true });
		cpSync(source, target, { recursive: true });
	}
}

/** Does nothing for agents that need no plug-in. */
export function addUserPlugin({ name: agent, userPlugin }: Agent, sessionId: string, session: AgentSession, home = homedir()): void {
	if (!userPlugin) {
		return;
	}
	const { name, description } = userPlugin;
	const folder = folderOf(userPlugin, home);
	if (existsSync(folder) && readdirSync(folder).length > 0 && !isOurs(userPlugin, folder)) {
		throw new Error(`${agent} already has a plugin named "${name}" that the editor didn't write: "${folder}".`);
	}
	mkdirSync(folder, { recursive: true });
	// Written first: a folder without it is taken for another program's.
	write(folder, "plugin.json", { name, description });
	mkdirSync(sessionsOf(folder), { recursive: true });
	writeFileSync(join(sessionsOf(folder), sessionId), JSON.stringify({ pid: process.pid }));
	for (const [file, content] of Object.entries(userPlugin.getFiles(session))) {
		write(folder, file, content);
	}
	if (session.plugin) {
		copySkills(join(session.plugin, "skills"), join(folder, "skills"));
	}
}

function readOwner(path: string): unknown {
	try {
		return JSON.parse(readFileSync(path, "utf8")).pid;
	} catch {
		return null; // another window is writing or removing it
	}
}

function remove(plugin: UserPlugin, folder: string, isNeeded: (owner: number, sessionId: string) => boolean): void {
	if (!isOurs(plugin, folder)) {
		return;
	}
	const sessions = sessionsOf(folder);
	for (const sessionId of existsSync(sessions) ? readdirSync(sessions) : []) {
		const owner = readOwner(join(sessions, sessionId));
		if (!(typeof owner === "number" && isRunning(owner) && isNeeded(owner, sessionId))) {
			rmSync(join(sessions, sessionId), { recursive: true, force: true });
		}
	}
	if (!existsSync(sessions) || readdirSync(sessions).length === 0) {
		// The file that marks the folder as the editor's is removed last.
		for (const entry of readdirSync(folder).filter((entry) => entry !== "plugin.json")) {
			rmSync(join(folder, entry), { recursive: true, force: true });
		}
		rmSync(folder, { recursive: true, force: true });
	}
}

/**
 * Removes the sessions for which `isNeeded` returns false, and those of ended applications. The plug-in is removed with the last
 * one. Never fails.
 */
export function removeUserPlugins(isNeeded: (owner: number, sessionId: string) => boolean = () => true, home = homedir()): void {
	for (const { userPlugin } of agents) {
		try {
			if (userPlugin) {
				remove(userPlugin, folderOf(userPlugin, home), isNeeded);
			}
		} catch {
			// The next call removes the rest.
		}
	}
}
