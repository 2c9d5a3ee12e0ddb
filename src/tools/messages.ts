import type { AgentExecutable, Listener } from "./agents/agent.ts";

/**
 * Messages between the main process and the windows' pages, beyond those of the desktop shell itself: name → arguments.
 * Both sides take the names from here.
 */

/** What only an editor window knows of the native menu; it tells whenever one of these changes. */
export interface EditorMenuOptions {
	/** Ids of commands. */
	checked: string[];
	hidden: string[];
	/** The groups of the "Add" menu. */
	add: { id: string; text: string }[][];
}

/** Main process → the focused window (menu commands) or one window (project, application path). */
export interface EditorWindowMessages {
	"editor:open-project": [projectFile: string];
	"editor:application-path": [folder: string];
	/** A link of the project leads out of it; it is read only when the project is trusted. */
	"editor:outside-link": [path: string, target: string, isRead: boolean];
	/** An item of the native menu was chosen, or its keys were pressed. */
	"editor:command": [id: string];
	/** The system can't ask; answered with "main:answer-closing". */
	"editor:confirm-closing": [title: string, message: string];
}

/** A page → the main process, one-way. */
export interface MainProcessMessages {
	"main:menu-options": [options: EditorMenuOptions];
	"main:quit": [];
	/** The page is alive, and will answer as soon as its user has. */
	"main:hears-closing": [];
	/** Null: the page has nothing to ask. */
	"main:answer-closing": [isConfirmed: boolean | null];
	/** The window begins or ends to write its project; until then it doesn't close. */
	"main:saving": [isSaving: boolean];
	/** From now on there may be work in the page that no file has, so it is asked before its window closes; or no more. */
	"main:keeps-work": [keepsWork: boolean];
	"main:usage-hook": [text: string];
	"main:projects-changed": [];
	"main:asset-updated": [kind: string, data: unknown, path: string];
	/** From the dashboard; `closeDashboard` closes it instead of only minimizing it. */
	"main:open-project": [projectFile: string, closeDashboard: boolean];
	/** What came of "sign-in:callback": nothing, or why nobody is signed in. */
	"main:sign-in-ended": [problem: string | null];
	/** One of the URLs in editor-windows.ts; anything else is ignored. */
	"main:open-window": [modulePath: string, options: Record<string, unknown>];
}

/** Of a page that is loaded because the one before it has died: it shows everything again, or only says what happened. */
export type PageFate = "was revived" | "rests";

/** A coding agent is to be started for the window's project. */
export interface AgentRequest {
	agent: string;
	/** The program, and what it said of itself. */
	path: string;
	version: string;
	resume: boolean;
	/** Of the window's tools. */
	server: Listener;
	/** Where the agent reports what it does. */
	hooks: Listener | null;
}

export interface PreparedAgent {
	file: string;
	args: string[] | string;
	env: Record<string, string>;
	/** For the console. */
	notices: { level: "log" | "warn"; text: string }[];
}

/** A page → the main process, which answers. */
export interface MainProcessRequests {
	"main:page-fate": () => PageFate | null;
	/** Null: nowhere on this computer. A path that the user has chosen is the only one that is tried. */
	"main:find-agent": (agent: string, customPath: string | null) => AgentExecutable | null;
	/** Whatever it needs outside the project is there until the page ends, or says "main:end-agent". */
	"main:prepare-agent": (request: AgentRequest) => PreparedAgent;
	"main:end-agent": () => void;
	/** The window replaces its project with another one. False: a window shows that one already. */
	"main:replace-project": (projectFile: string) => boolean;
	/** Before anything is written into a project that the user runs from the dashboard or packs without the editor. */
	"main:prepare-project": (projectFile: string) => void;
	/** The user lets the window's project run programs. Until then no link that leads out of it is read. */
	"main:trust-project": () => void;
	/**
	 * The URL that the browser comes back with goes to this window only, as "sign-in:callback", and only when it holds the
	 * `state` of this sign-in. Fails when somebody else has the listener's port: he would receive the token, so don't open the
	 * browser then.
	 */
	"main:start-sign-in-listener": (state: string) => void;
	/**
	 * Lets the window write downloads into a folder, wherever it lies. Outside the project the user has chosen it in a dialog, or
	 * is asked, once; `mayAsk` false only finds out. Project code can write into the page's storage, so the main process itself
	 * remembers each yes.
	 */
	"main:allow-downloads": (folder: string, mayAsk: boolean) => boolean;
}

/** Main process → windows of any kind. */
export interface WindowMessages {
	/** To every window, whenever an editor window opens or has closed. */
	"projects:opened": [projectFiles: string[]];
	/** Where the system can't show it. */
	"window:alert": [title: string, message: string];
	/** A window changed an asset file; to all others, of whatever project. */
	"asset-updated": [kind: string, data: unknown, path: string];
	/** The window is about to close: the page offers to save what no file has. Answered with "main:answer-closing". */
	"window:closing": [];
	"dashboard:import-project": [];
	"dashboard:new-project": [];
	"dashboard:projects-changed": [];
	/** To a secondary window after every load: its module and the options that it was opened with. */
	"window:launch": [modulePath: string, options: Record<string, unknown>];
	"sign-in:callback": [address: string];
}
