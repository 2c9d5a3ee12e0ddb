import { createHash } from "node:crypto";
import { existsSync, readdirSync, readFileSync, renameSync, statSync } from "node:fs";
import { rm } from "node:fs/promises";
import { basename, join } from "node:path";
import sharp from "sharp";
import { files as services, toStat } from "../../packages/desktop-shell/src/main/services/files.ts";
import { images as pictures } from "../../packages/desktop-shell/src/main/services/images.ts";
import { Territory } from "../../packages/desktop-shell/src/main/territory.ts";
import type { FileTree } from "../../packages/desktop-shell/src/messages.ts";
import { readFileTree } from "../../packages/desktop-shell/src/page/file-tree.ts";

// Stands in for "desktop-shell/page" where code that works on files runs without a window:
//
//     vi.mock("desktop-shell/page", () => import("../../../tests/support/file-shell.ts"));
//
// The operations are the shell's own, on the real disk. A test can end them all from a certain one on, as a crash does.

export * as paths from "../../packages/desktop-shell/src/page/paths.ts";

/** As a browser has them: who asks for a lock waits for all that asked before. */
const turns = new Map<string, Promise<unknown>>();
const locks = {
	request<T>(name: string, work: () => Promise<T>): Promise<T> {
		const turn = Promise.resolve(turns.get(name)).then(work);
		turns.set(
			name,
			turn.catch(() => {}),
		);
		return turn;
	},
};
Object.defineProperty(globalThis, "navigator", { value: { userAgent: "", locks }, configurable: true });

/** What the tests look at and steer. */
export const shell = {
	/** Where "the trash" is: a folder. Null refuses everything. */
	trash: null as string | null,
	/** Operations that change the disk so far. */
	changes: 0,
	/** From this change on nothing reaches the disk any more. */
	endsAtChange: Number.POSITIVE_INFINITY,
	/** Called before each change; throws to refuse it. */
	beforeChange: (_operation: string, _path: string): void => {},
	messages: [] as string[],
	/** As the browser does for a window that a crash took. */
	endTurns: () => turns.clear(),
	reset() {
		shell.endTurns();
		Object.assign(shell, { trash: null, changes: 0, endsAtChange: Number.POSITIVE_INFINITY, beforeChange: () => {}, messages: [] });
	},
};

type Services = typeof services;

/** Tests write wherever they like. Only terminals and open files need to know their page. */
const sender = { window: { territory: Territory.from({ project: "", isTrusted: true, chosen: ["/"] }) } };
const call = <K extends keyof Services>(name: K, ...args: unknown[]) =>
	Promise.resolve((services[name] as (...args: unknown[]) => unknown)(sender, ...args));

function change<K extends keyof Services>(name: K, ...args: unknown[]): Promise<void> {
	shell.changes++;
	if (shell.changes >= shell.endsAtChange) {
		return new Promise(() => {}); // the process is gone: nobody hears of it again
	}
	try {
		shell.beforeChange(name, String(args[0]));
	} catch (error) {
		return Promise.reject(error);
	}
	return call(name, ...args) as Promise<void>;
}

const decoder = new TextDecoder();
/** Tests work with small files, which the service answers whole. */
const read = (path: string) => call("files.read", path) as Promise<Uint8Array>;
const readText = async (path: string) => decoder.decode(await read(path));

export const files = {
	read,
	readText,
	readMany: (list: string[]) => call("files.readMany", list) as Promise<(Uint8Array | Error)[]>,
	readJson: async (path: string) => JSON.parse(await readText(path)),
	write: (path: string, content: string | Uint8Array, options?: { mode?: number }) => change("files.write", path, content, options?.mode),
	exists: (path: string) => call("files.exists", path),
	stat: (path: string) => call("files.stat", path),
	list: (folder: string) => call("files.list", folder),
	listTree: async (folder: string, linkedFolders: string[] = []) =>
		readFileTree((await call("files.listTree", folder, linkedFolders)) as FileTree),
	listFolders: async (folder: string, closedEndings: string[] = []) =>
		((await call("files.listFolders", folder, closedEndings)) as string).split("//").filter(Boolean),
	claim: (path: string, content: string) => change("files.claim", path, content) as Promise<unknown>,
	createFolder: (path: string) => change("files.createFolder", path),
	copy: (from: string, to: string) => change("files.copy", from, to),
	move: (from: string, to: string) => change("files.move", from, to),
	rename: (from: string, to: string) => change("files.rename", from, to),
	link: (from: string, to: string) => change("files.link", from, to),
	remove: (path: string) => change("files.remove", path),
	removeTree: (path: string, root: string) => change("files.removeTree", path, root),
	glob: (patterns: string | string[], options = {}) => call("files.glob", [patterns].flat(), options),
	realPath: (path: string) => call("files.realPath", path),
	existsSync,
	statSync: (path: string) => toStat(statSync(path)),
	listSync: (folder: string) =>
		readdirSync(folder, { withFileTypes: true }).map((entry) => ({ name: entry.name, isFolder: entry.isDirectory() })),
	readTextSync: (path: string) => readFileSync(path, "utf8"),
};

export const system = {
	beep() {},
	trash(list: string[]): boolean {
		if (!shell.trash) {
			return false;
		}
		for (const path of list) {
			renameSync(path, join(shell.trash, basename(path)));
		}
		return true;
	},
};

export const application = { version: "5.5.3", processors: 2, platform: "linux", env: {} as Record<string, string>, folder: "", home: "" };
export const messages = { send: (name: string) => void shell.messages.push(name), request: async () => true, on: () => () => {} };
export const workers = {
	start() {
		throw new Error("Tests that need workers bring their own.");
	},
};
export const currentWindow = { setTitle() {} };
export const dialogs = { saveFile: () => "" };
const digest = (algorithm: string) => async (input: Uint8Array | string) => createHash(algorithm).update(input).digest("hex");
export const digests = { sha256: digest("sha256"), md5: digest("md5") };
const work = <K extends keyof typeof pictures>(name: K, ...args: unknown[]) =>
	Promise.resolve((pictures[name] as (...args: unknown[]) => unknown)(sender, ...args));
export const images = {
	metadata: (input: string | Uint8Array) => work("images.metadata", input),
	resize: (...args: unknown[]) => work("images.resize", ...args),
	png: (data: Uint8Array, width: number, height: number, channels: 3 | 4): Promise<Uint8Array> =>
		sharp(data, { raw: { width, height, channels } }).png().toBuffer(),
};
export const processes = {};
export const terminals = {};
export const watchers = {};
export const archives = {};
export const clean = (folder: string) => rm(folder, { recursive: true, force: true });
