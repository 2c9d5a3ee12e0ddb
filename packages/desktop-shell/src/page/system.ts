import type { DialogOptions } from "../messages.ts";
import { loopEnded, pendingMicrotasks } from "../urls.ts";
import { bootstrap } from "./bootstrap.ts";
import { onAny, request, requestAny, requestAnySync, requestSync, send, sendAny } from "./link.ts";

/** The system's own dialogs. They block the page until the user has answered. When cancelled, they return "" or an empty array. */
export const dialogs = {
	openFile: (options: DialogOptions = {}): string => requestSync("dialogs.openFile", options),
	openFiles: (options: DialogOptions = {}): string[] => requestSync("dialogs.openFiles", options),
	openFolder: (title?: string): string => requestSync("dialogs.openFolder", { title }),
	saveFile: (options: DialogOptions = {}): string => requestSync("dialogs.saveFile", options),
};

let lastDrop = 0;

export const system = {
	/** Returns true when all items were moved to the trash. Blocks the page. */
	trash: (paths: string[]): boolean => requestSync("system.trash", paths),
	/** The path of the application's program. Blocks the page. */
	executablePath: (): string => requestSync("system.executablePath"),
	showItem: (path: string): void => send("system.showItem", path),
	/** Web URLs and mail addresses only. */
	openUrl: (url: string): void => send("system.openUrl", url),
	beep: (): void => send("system.beep"),
	writeClipboard: (text: string): Promise<void> => navigator.clipboard.writeText(text),
	/** The paths of files that were dropped from the system's file manager. Must be called while the drop event is handled. */
	async droppedPaths(dropped: Iterable<File>): Promise<string[]> {
		const key = `__droppedFiles${++lastDrop}`;
		const page = globalThis as unknown as Record<string, File[]>;
		page[key] = [...dropped];
		try {
			return await request("window.droppedPaths", key);
		} finally {
			delete page[key];
		}
	},
};

/** Credentials, by name, in the system's protected storage. Where there is none, they are lost when the application ends. */
export const secrets = {
	/** Blocks the page; the system may ask the user first. */
	read: (name: string): string | null => requestSync("secrets.read", name),
	write: (name: string, secret: string): Promise<void> => request("secrets.write", name, secret),
	remove: (name: string): Promise<void> => request("secrets.remove", name),
};

let processId = 0;

export const application = {
	version: bootstrap?.version ?? "",
	platform: bootstrap?.platform ?? "linux",
	arch: bootstrap?.arch ?? "x64",
	processors: bootstrap?.processors ?? 1,
	home: bootstrap?.home ?? "",
	temporary: bootstrap?.temporary ?? "",
	/** The application's own folder. */
	folder: bootstrap?.folder ?? "",
	isPackaged: bootstrap?.isPackaged ?? false,
	/** The windows are on a screen, with the system's title bar and buttons. */
	isOnDisplay: bootstrap?.isOnDisplay ?? false,
	env: bootstrap?.env ?? {},
	/** The id of a process that runs exactly as long as this window is open. */
	get processId(): number {
		processId ||= requestSync("system.processId");
		return processId;
	},
	isProcessAlive: (id: number): boolean => requestSync("system.isProcessAlive", id),
	quit: (): void => send("system.quit"),
};

/** Callback → number of seconds after which it wants scripts to be terminated. */
const loopGuards = new Map<() => void, number>();

const guardedPage = globalThis as { [pendingMicrotasks]?: Set<() => void>; [loopEnded]?: () => void };

/** Stays in the page, so it must hold nothing of whoever was the first to ask for it. */
function tellLoopEnded(): void {
	for (const tell of [...loopGuards.keys()]) {
		tell();
	}
	// Pending microtasks were lost with the script.
	for (const task of [...(guardedPage[pendingMicrotasks] ?? [])]) {
		void Promise.resolve().then(task);
	}
}

export const currentWindow = {
	minimize: (): void => send("window.minimize"),
	toggleMaximize: (): void => send("window.toggleMaximize"),
	/** Editor windows ask the user first. */
	close: (): void => send("window.close"),
	ready: (kind: "editor" | "dashboard"): void => send("window.ready", kind),
	setTitle: (title: string): void => send("window.setTitle", title),
	/** 1 hides the progress. */
	setProgress: (fraction: number): void => send("window.setProgress", fraction),
	/**
	 * Makes the files of this folder available as if they were at the root of the server: URLs that lead to no file of this machine are
	 * also looked for there. Call the returned function to stop.
	 */
	showSite(folder: string): () => void {
		send("window.showSite", folder);
		return () => send("window.showSite", null);
	},
	/** The page may load the scripts of the project by their URLs, and from now on those in the folder of this plug-in, too. */
	allowPlugin: (path: string): Promise<void> => request("window.allowPlugin", path),
	/**
	 * Terminates scripts that block the page for longer than `patience` seconds, and calls `onEnded`. Of several callers, the
	 * shortest time counts, and all are notified. Call the returned function to stop.
	 */
	endLoops(onEnded: () => void, patience = 15): () => void {
		guardedPage[loopEnded] = tellLoopEnded;
		const own = () => onEnded();
		const update = () => send("window.endLoops", loopGuards.size > 0 ? Math.min(...loopGuards.values()) : 0);
		loopGuards.set(own, patience);
		update();
		return () => {
			if (loopGuards.delete(own)) {
				update();
			}
		};
	},
};

/** Messages that the application itself defines. They are kept until there is a listener. */
export const messages = {
	send: (name: string, ...args: unknown[]): void => sendAny(name, args),
	request: <T = unknown>(name: string, ...args: unknown[]): Promise<T> => requestAny(name, args) as Promise<T>,
	requestSync: <T = unknown>(name: string, ...args: unknown[]): T => requestAnySync(name, args) as T,
	on: (name: string, handler: (...args: never[]) => void): (() => void) => onAny(name, handler),
};
