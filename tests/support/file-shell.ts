import { renameSync } from "node:fs";
import { rm } from "node:fs/promises";
import { basename, join } from "node:path";
import { createFiles, fileAccess, provideLocks } from "../../packages/desktop-shell/src/node.ts";

// Stands in for "desktop-shell/page" where code that works on files runs without a window:
//
//     vi.mock("desktop-shell/page", () => import("../../../tests/support/file-shell.ts"));
//
// The operations are the shell's own, on the real disk. A test can end them all from a certain one on, as a crash does.

export { digests, images, paths } from "../../packages/desktop-shell/src/node.ts";

await fileAccess.choose(["/"]);

/** Operations under way, and how many of them will never end. */
const running = new Set<Promise<unknown>>();
let stopped = 0;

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
	/** Resolves when that change has come, and nothing that began before it goes on. */
	async ended(): Promise<void> {
		for (let quiet = 0; quiet < 5 && shell.endsAtChange !== Number.POSITIVE_INFINITY; ) {
			await new Promise((resolve) => setTimeout(resolve, 5));
			quiet = stopped > 0 && running.size === stopped ? quiet + 1 : 0;
		}
	},
	/** As the browser does for a window that a crash took. */
	endTurns: provideLocks(),
	/** The application starts again. */
	goOn() {
		shell.endTurns();
		shell.endsAtChange = Number.POSITIVE_INFINITY;
		running.clear();
		stopped = 0;
	},
	reset() {
		shell.goOn();
		Object.assign(shell, { trash: null, changes: 0, beforeChange: () => {}, messages: [] });
	},
};

const operations = createFiles((operation, path) => {
	shell.changes++;
	if (shell.changes >= shell.endsAtChange) {
		stopped++;
		return new Promise(() => {}); // the process is gone: nobody hears of it again
	}
	shell.beforeChange(operation, path);
});

export const files = new Proxy(operations, {
	get(_, name: keyof typeof operations) {
		const operate = operations[name] as (...args: unknown[]) => unknown;
		return (...args: unknown[]) => {
			const result = operate(...args);
			if (result instanceof Promise) {
				const end = () => void running.delete(result);
				running.add(result);
				result.then(end, end);
			}
			return result;
		};
	},
});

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
export const processes = {};
export const terminals = {};
export const watchers = {};
export const archives = {};
export const clean = (folder: string) => rm(folder, { recursive: true, force: true });
