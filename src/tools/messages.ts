import type { AgentExecutable, Listener } from "./agents/agent.ts";

/**
 * Messages between the main process and the pages of windows, in addition to those of the desktop shell: name → arguments. Both
 * sides import these types.
 */

/** What only an editor window knows of the native menu, sent whenever it changes. */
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
	/** A link in the project leads out of it. Such links are only followed once the project is trusted. */
	"editor:outside-link": [path: string, target: string, isRead: boolean];
	/** An error of the main process. */
	"editor:problem": [text: string];
	/** An item of the native menu was chosen, or its keys were pressed. */
	"editor:command": [id: string];
	/** The system can't show a dialog; answered with "main:answer-closing". */
	"editor:confirm-closing": [title: string, message: string];
}

/** A page → the main process, one-way. */
export interface MainProcessMessages {
	"main:menu-options": [options: EditorMenuOptions];
	"main:quit": [];
	/** The page is alive, and will answer once its user has decided. */
	"main:hears-closing": [];
	/** Null: there is nothing to ask the user. */
	"main:answer-closing": [isConfirmed: boolean | null];
	/** The window has begun or finished writing its project; until then it doesn't close. */
	"main:saving": [isSaving: boolean];
	/** Whether the page may hold unsaved work, so that it must be asked before its window closes. */
	"main:keeps-work": [keepsWork: boolean];
	"main:usage-hook": [text: string];
	"main:projects-changed": [];
	"main:asset-updated": [kind: string, data: unknown, path: string];
	/** From the dashboard; `closeDashboard` closes it instead of only minimizing it. */
	"main:open-project": [projectFile: string, closeDashboard: boolean];
	/** The result of "sign-in:callback": null, or why the sign-in has failed. */
	"main:sign-in-ended": [problem: string | null];
	/** One of the URLs in editor-windows.ts; anything else is ignored. */
	"main:open-window": [modulePath: string, options: Record<string, unknown>];
}

/** For a page that replaces a crashed one: whether it should restore everything, or only report the crash. */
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
	/** Files that the agent needs outside the project exist until the page ends, or sends "main:end-agent". */
	"main:prepare-agent": (request: AgentRequest) => PreparedAgent;
	"main:end-agent": () => void;
	/** In any window. */
	"main:is-project-open": (projectFile: string) => boolean;
	/** The window opens another project, in a new page. */
	"main:replace-project": (projectFile: string) => void;
	/** Before anything is written into a project that the user runs from the dashboard or packs without the editor. */
	"main:prepare-project": (projectFile: string) => void;
	/** The user trusts the window's project. Until then, no link that leads out of it is followed. Fails for any other project. */
	"main:trust-project": (folder: string) => void;
	/**
	 * The URL to which the browser returns is sent to this window only, as "sign-in:callback", and only if it contains the
	 * `state` of this sign-in. Fails when another program uses the listener's port: that would receive the token, so don't open
	 * the browser then.
	 */
	"main:start-sign-in-listener": (state: string) => void;
	/**
	 * Lets the window write downloads into a folder, wherever it is. For a folder outside the project, the user must have chosen
	 * it in a dialog, or is asked once; with `mayAsk` false this only checks. The main process remembers the permission itself,
	 * since project code can write into the page's storage.
	 */
	"main:allow-downloads": (folder: string, mayAsk: boolean) => boolean;
}

/** Main process → windows of any kind. */
export interface WindowMessages {
	/** To every window, whenever an editor window opens or has closed. */
	"projects:opened": [projectFiles: string[]];
	/** The user had let it close, but then cancelled in another window. */
	"window:stays": [];
	/** Where the system can't show it. */
	"window:alert": [title: string, message: string];
	/** A window changed an asset file; to all others, of whatever project. */
	"asset-updated": [kind: string, data: unknown, path: string];
	/**
	 * The window is about to close, so the page offers to save unsaved work. Answered with "main:answer-closing". `isDecided`: there
	 * was none, and the user has confirmed that the window closes.
	 */
	"window:closing": [isDecided: boolean];
	"dashboard:import-project": [];
	"dashboard:new-project": [];
	"dashboard:projects-changed": [];
	/** To a secondary window after every load: its module and the options that it was opened with. */
	"window:launch": [modulePath: string, options: Record<string, unknown>];
	"sign-in:callback": [address: string];
}
