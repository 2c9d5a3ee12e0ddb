// What the application sees of the shell's main side. `createShell` (index.ts) makes it all.

import type { ResolvedPath } from "./file-access.ts";
import type { Menu } from "./menu.ts";
import type { MessageBoxOptions } from "./message-box.ts";

export interface ShellOptions {
	/** Host name of the pages ("<name>.localhost"), and name of the profile folder. */
	name: string;
	/** Shown by the system's dialogs. */
	title: string;
	version: string;
	/** Absolute, "/" separators. */
	applicationFolder: string;
	isPackaged: boolean;
	/** `reaper-program.ts` as a built script: it ends child processes, also when the application was killed. */
	reaperProgram: string;
	/** A PNG file. */
	icon?: string;
	/** Environment of the pages and of what they start; the main process's own when absent. */
	env?: NodeJS.ProcessEnv;
	/** Worker threads that pages start by name: name → script file. */
	workers?: Record<string, string>;
	/** Those of them that run code of projects, by name, with the megabytes that they may take. */
	workerMemory?: Record<string, number>;
	/** The browser's profile; `KORVALE_PROFILE` wins, absent it lies in the user's data folder. */
	profileFolder?: string;
	/** Every page can be debugged here; `KORVALE_DEBUGGING_PORT` wins, 8315 when absent, 0 takes a free one. */
	debuggingPort?: number;
	/** Size of the window that is created first: the browser opens it before the application gets to it. */
	firstWindow?: { width: number; height: number };
	/** Without windows; absent it follows from the display. `KORVALE_HEADLESS` ("1", "0") wins. */
	headless?: boolean;
	/** Told of a later start of the application with the same profile; that start has ended already. */
	onSecondStart?: (start: { commandLine: string[]; workingFolder: string }) => void;
}

export interface Shell {
	readonly options: Readonly<ShellOptions>;
	readonly headless: boolean;
	/** For what the application itself remembers. */
	readonly profileFolder: string;
	/** The port that is really listened on. */
	readonly debuggingPort: number;
	/** Creates a window; it exists, and may be sent messages, at once. Resolves when its page's process runs. */
	createWindow(options: WindowOptions): Promise<ShellWindow>;
	/** In order of creation. */
	windows(): ShellWindow[];
	focusedWindow(): ShellWindow | undefined;
	/** Work area of the primary display, in pixels. */
	workArea(): Promise<{ width: number; height: number }>;
	/** Replaces the whole menu. Its accelerators work in every window. */
	setMenu(menu: Menu): void;
	/** Index of the pressed button; `cancelId` when the box was closed. Never blocks the main process. */
	showMessageBox(options: MessageBoxOptions): Promise<number>;
	openUrl(url: string): void;
	/** Ends a process that the application has started, with all its family, should the application be killed. Returns a function to forget it. */
	watchProcess(id: number): () => void;
	/** Answers a named request of the pages (`messages.request`, `requestSync`) or takes a one-way message (`messages.send`). */
	handle(name: string, handler: (sender: ShellWindow, ...args: never[]) => unknown): void;
	/** To every window. */
	broadcast(name: string, ...args: unknown[]): void;
	on<K extends keyof ShellEvents>(event: K, listener: (...args: ShellEvents[K]) => void): () => void;
	/** Closes all windows without a question, ends what pages started, then the browser. */
	quit(): Promise<void>;
}

export interface ShellEvents {
	/** The last window has closed. The application decides whether it ends. */
	"all-windows-closed": [];
	/** A page called `application.quit()`. The application decides what to ask, and calls `quit`. */
	"quit-requested": [];
	/** The browser ended although nobody asked for it: the user quit it, or it crashed. Everything is cleaned up already. */
	"browser-gone": [];
}

export interface WindowOptions {
	/** Any text; the application's own name for the kind of window. */
	kind: string;
	/** Absolute path of the page's HTML file. */
	page: string;
	/** Without "?". */
	query?: string;
	width?: number;
	height?: number;
	centred?: boolean;
	/** Default true. A hidden window loads its page and appears with `show`. */
	visible?: boolean;
	title?: string;
	/** Another window whose project this one works on, too. */
	projectOf?: ShellWindow;
}

export interface ShellWindow {
	readonly id: number;
	readonly kind: string;
	readonly closed: boolean;
	show(): Promise<void>;
	focus(): Promise<void>;
	minimize(): Promise<void>;
	maximize(): Promise<void>;
	restore(): Promise<void>;
	toggleMaximize(): Promise<void>;
	isMaximized(): Promise<boolean>;
	setTitle(title: string): void;
	openDevTools(): Promise<void>;
	reload(): Promise<void>;
	/** Asks first when `onCloseRequest` was given, unless the page has crashed. Resolves with true when the window is gone. */
	close(): Promise<boolean>;
	/** Closes without asking. */
	destroy(): Promise<void>;
	/** Every attempt to close (page, menu, system, `close`) asks here; only true lets the window go. One question at a time. */
	onCloseRequest(question: () => Promise<boolean>): void;
	/** One-way to the page. Before the page listens for `name`, the message waits for it. */
	send(name: string, ...args: unknown[]): void;
	/**
	 * The folder that the page works on. It can write there and to what its user picked in a dialog, nowhere else, whatever
	 * links lead out of it. The page reaches no other machine until `trustProject`. Await it before the page reads the project.
	 */
	setProject(folder: string): Promise<void>;
	/** The user lets the project run programs: links that lead out of it are read from now on, and URLs elsewhere. */
	trustProject(): Promise<void>;
	/** The page may also write into this folder, as if its user had picked it in a dialog. */
	allowFolder(folder: string): Promise<void>;
	/** Where a write of the page to this path would end, through all links. */
	resolvePath(path: string): Promise<ResolvedPath>;
	/** Ends the terminals, watchers, processes and listeners that the page started. */
	endPageResources(): void;
	on<K extends keyof WindowEvents>(event: K, listener: (...args: WindowEvents[K]) => void): () => void;
	/** Resolves at the next such event. */
	once<K extends keyof WindowEvents>(event: K): Promise<WindowEvents[K]>;
}

export interface WindowEvents {
	/** Every completed load, reloads included. */
	loaded: [];
	/** The page called `currentWindow.ready(kind)`. */
	ready: [kind: "editor" | "dashboard"];
	focused: [];
	closed: [];
	/** A link of the project leads out of it. Told once for each; `isRead`: the project is trusted. */
	"outside-link": [path: string, target: string, isRead: boolean];
	/** The page's process died; its terminals and the rest are ended. */
	crashed: [];
}
