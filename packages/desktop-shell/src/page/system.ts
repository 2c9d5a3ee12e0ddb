import type { DialogOptions } from "../messages.ts";
import { loopEnded, pendingMicrotasks } from "../urls.ts";
import { bootstrap } from "./bootstrap.ts";
import { onAny, request, requestAny, requestAnySync, requestSync, send, sendAny } from "./link.ts";

/** The system's own dialogs. The page is blocked until the user answers; cancelled, they answer "" or an empty list. */
export const dialogs = {
	openFile: (options: DialogOptions = {}): string => requestSync("dialogs.openFile", options),
	openFiles: (options: DialogOptions = {}): string[] => requestSync("dialogs.openFiles", options),
	openFolder: (title?: string): string => requestSync("dialogs.openFolder", { title }),
	saveFile: (options: DialogOptions = {}): string => requestSync("dialogs.saveFile", options),
};

let lastDrop = 0;

export const system = {
	/** True when every item went there. Blocks the page. */
	trash: (paths: string[]): boolean => requestSync("system.trash", paths),
	/** Of the application. Blocks the page. */
	executablePath: (): string => requestSync("system.executablePath"),
	showItem: (path: string): void => send("system.showItem", path),
	/** Web URLs and mail addresses only. */
	openUrl: (url: string): void => send("system.openUrl", url),
	beep: (): void => send("system.beep"),
	writeClipboard: (text: string): Promise<void> => navigator.clipboard.writeText(text),
	/** Where files dropped from the system's file manager lie. Call it while the drop is handled. */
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

/** Credentials, by name, in the system's protected storage. Where there is none they last until the application ends. */
export const secrets = {
	/** Blocks the page; the system may ask its user first. */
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
	/** Where the application lies. */
	folder: bootstrap?.folder ?? "",
	isPackaged: bootstrap?.isPackaged ?? false,
	/** The windows are real ones, with the system's title bar and buttons. */
	isOnDisplay: bootstrap?.isOnDisplay ?? false,
	env: bootstrap?.env ?? {},
	/** Of a process that lives exactly as long as this window. */
	get processId(): number {
		processId ||= requestSync("system.processId");
		return processId;
	},
	isProcessAlive: (id: number): boolean => requestSync("system.isProcessAlive", id),
	quit: (): void => send("system.quit"),
};

/** Who is told of ended scripts → how many seconds each of them lets a script go on. */
const loopGuards = new Map<() => void, number>();

export const currentWindow = {
	minimize: (): void => send("window.minimize"),
	toggleMaximize: (): void => send("window.toggleMaximize"),
	/** An editor window asks first. */
	close: (): void => send("window.close"),
	ready: (kind: "editor" | "dashboard"): void => send("window.ready", kind),
	setTitle: (title: string): void => send("window.setTitle", title),
	/** 1 takes the progress away. */
	setProgress: (fraction: number): void => send("window.setProgress", fraction),
	/**
	 * Until the answer is called, markup and styles find what they name in this folder, by URLs that lead to no file of this
	 * machine: as if the page were the folder's own.
	 */
	showSite(folder: string): () => void {
		send("window.showSite", folder);
		return () => send("window.showSite", null);
	},
	/**
	 * Until the answer is called, a script that blocks the page for longer than `patience` seconds is ended, and the page hears
	 * of it. When several ask, the least patient decides, and all hear of it.
	 */
	endLoops(onEnded: () => void, patience = 15): () => void {
		const page = globalThis as { [pendingMicrotasks]?: Set<() => void>; [loopEnded]?: () => void };
		page[loopEnded] ??= () => {
			for (const tell of [...loopGuards.keys()]) {
				tell();
			}
			// They were lost with the script.
			for (const task of [...(page[pendingMicrotasks] ?? [])]) {
				void Promise.resolve().then(task);
			}
		};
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

/** Messages that the application defines itself. What comes before anybody listens is kept. */
export const messages = {
	send: (name: string, ...args: unknown[]): void => sendAny(name, args),
	request: <T = unknown>(name: string, ...args: unknown[]): Promise<T> => requestAny(name, args) as Promise<T>,
	requestSync: <T = unknown>(name: string, ...args: unknown[]): T => requestAnySync(name, args) as T,
	on: (name: string, handler: (...args: never[]) => void): (() => void) => onAny(name, handler),
};
