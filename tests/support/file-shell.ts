import { renameSync } from "node:fs";
import { rm } from "node:fs/promises";
import { basename, join } from "node:path";
import { createFiles, provideLocks } from "../../packages/desktop-shell/src/node.ts";

// Stands in for "desktop-shell/page" where code that works on files runs without a window:
//
//     vi.mock("desktop-shell/page", () => import("../../../tests/support/file-shell.ts"));
//
// The operations are the shell's own, on the real disk. A test can end them all from a certain one on, as a crash does.

export { digests, images, paths } from "../../packages/desktop-shell/src/node.ts";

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
	endTurns: provideLocks(),
	reset() {
		shell.endTurns();
		Object.assign(shell, { trash: null, changes: 0, endsAtChange: Number.POSITIVE_INFINITY, beforeChange: () => {}, messages: [] });
	},
};

export const files = createFiles((operation, path) => {
	shell.changes++;
	if (shell.changes >= shell.endsAtChange) {
		return new Promise(() => {}); // the process is gone: nobody hears of it again
	}
	shell.beforeChange(operation, path);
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
