/*
 * What the editor knows of coding agents. Each has a file of its own beside this one, and nothing else mentions them by name.
 * Windows and the main process both read these files, so they use neither page code nor Node.js.
 */

export type WorkState = "idle" | "working" | "waiting";

/** A listener on this computer, and what its requests must present. */
export interface Listener {
	url: string;
	token: string;
}

/** Where to look for programs. */
export interface SearchPaths {
	platform: string;
	home: string;
	env: Readonly<Record<string, string | undefined>>;
	/** Names in a folder; none when it doesn't exist. */
	list(folder: string): readonly string[];
}

export interface Candidate {
	path: string;
	source: "installation" | "desktop-app";
}

export interface AgentExecutable {
	path: string;
	source: "custom" | "path" | Candidate["source"];
	version: string;
}

/** What is needed to start a session. */
export interface AgentSession {
	platform: string;
	/** Continue the last conversation of the project. */
	resume: boolean;
	version: string;
	/** The program and script through which agents reach the tools. */
	bridge: { command: string; script: string };
	server: Listener;
	hooks: Listener | null;
	/** A private folder for the files below. */
	folder: string;
	/** With the editor's skills; null when this build has none. */
	plugin: string | null;
}

interface AgentLaunch {
	args: string[];
	env?: Record<string, string>;
	/** For the private folder: name → content. */
	files?: Record<string, unknown>;
}

export interface Agent {
	id: string;
	name: string;
	modelName: string;
	account: string;
	/** What else installs it. */
	desktopApp: string | null;
	setupUrl: string;
	getInstallCommand(isWindows: boolean): string;

	command: string;
	/** Null: another program answered. */
	parseVersion(output: string): string | null;
	getCandidates(paths: SearchPaths): Candidate[];
	getLaunch(session: AgentSession): AgentLaunch;
	/** Where the agent looks for skills in a project; only for agents that can't be given them otherwise. */
	skillsFolder?: string;
	userPlugin?: UserPlugin;

	/**
	 * Escape may only leave a mode or close a list of the agent. What tells that it has interrupted the running tools: the agent
	 * cancels them itself, its next title isn't that of work, or nothing but the key.
	 */
	interruption: "cancels" | "title" | "key";

	/** The events that it can report by requests; undefined if this version can't. */
	getHookEvents?(version: string): readonly string[];
	/** What it wants to hear for an event. */
	hookAnswer?: string;
	followHook?(state: WorkState, event: string, input: HookInput): HookNotification;
	/** What the title of its terminal says about its state; null: nothing. */
	readTitle?(title: string): WorkState | null;
	/** Whether the end of its output asks the user something. Nothing tells when that is answered. */
	isQuestion?(output: string): boolean;
}

/** A plug-in in the user's home, for agents that accept tools in no other way. It is removed when it is no longer needed. */
export interface UserPlugin {
	name: string;
	/** Says that the editor has written it. */
	description: string;
	/** Holds the plug-ins, in the user's home. */
	folder: string;
	/** A program that the agent reports with. */
	reporter: string;
	/** Beside "plugin.json": name → content. They hold no secrets. */
	getFiles(session: AgentSession): Record<string, unknown>;
}

export type HookInput = Readonly<Record<string, unknown>>;

export interface HookNotification {
	state: WorkState;
	/** What the user hears of it. */
	tells?: "end" | "error" | "question";
	/** In the agent's words. */
	text?: unknown;
}

/** Negative when `a` is older. */
export function compareVersions(a: string, b: string): number {
	const [first, second] = [a, b].map((version) => version.split(/[.-]/).map((part) => Number.parseInt(part, 10) || 0)) as [
		number[],
		number[],
	];
	for (let index = 0; index < Math.max(first.length, second.length); index++) {
		const difference = (first[index] ?? 0) - (second[index] ?? 0);
		if (difference !== 0) {
			return difference;
		}
	}
	return 0;
}

/** "2.1.283", "0.158.0-beta" */
export const versionPattern = /\d+\.\d+\.\d+[\w.-]*/;

export const join = (platform: string, ...parts: string[]): string => parts.join(platform === "win32" ? "\\" : "/");

/** Names of the bridge in agents' settings. */
export const toolServerName = "korvale-editor";

export const bridgeEnvironment = ({ url, token }: Listener): Record<string, string> => ({
	KORVALE_EDITOR_MCP_URL: url,
	KORVALE_EDITOR_MCP_TOKEN: token,
});
