import { arch, availableParallelism, homedir, tmpdir } from "node:os";
import type { WindowBootstrap } from "../../messages.ts";
import { bootstrapGlobal, pendingMicrotasks, storagePath } from "../../urls.ts";
import { slashes } from "../file-access.ts";
import type { StorageBackup } from "../storage-backup.ts";
import type { ShellOptions } from "../types.ts";

/** Passes the window's properties and its secret to the page, before the page's own scripts run. Frames get nothing. */
export function writeBootstrapScript(
	host: string,
	{ version, applicationFolder, isPackaged, env = process.env }: ShellOptions,
	window: Pick<WindowBootstrap, "id" | "kind" | "secret" | "isOnDisplay" | "hasKeptStorage">,
	headless: boolean,
	storage: Pick<StorageBackup, "mark" | "isShared">,
): string {
	const bootstrap: WindowBootstrap = {
		...window,
		version,
		platform: process.platform as WindowBootstrap["platform"],
		arch: arch(),
		processors: availableParallelism(),
		home: slashes(homedir()),
		temporary: slashes(tmpdir()),
		folder: applicationFolder,
		isPackaged,
		env,
	};
	const property = `{ configurable: true, value: ${JSON.stringify(bootstrap)} }`;
	return `if (self === top && location.hostname === ${JSON.stringify(host)}) {
	Object.defineProperty(self, ${JSON.stringify(bootstrapGlobal)}, ${property});
	${keepPendingMicrotasks}
	${restoreStorage(storage)}
}
${headless ? refusePointerLock : ""}`;
}

/**
 * Terminating an endless script also drops all pending microtasks. UI libraries that schedule their next update in one would
 * never update again, so this keeps track of microtasks, to run the dropped ones later.
 */
const keepPendingMicrotasks = `const queue = queueMicrotask;
	const waiting = new Set();
	self.queueMicrotask = (run) => {
		const turn = () => {
			waiting.delete(turn);
			run();
		};
		waiting.add(turn);
		queue(turn);
	};
	Object.defineProperty(self, ${JSON.stringify(pendingMicrotasks)}, { value: waiting });`;

/**
 * Storage without the mark is new, because the browser has lost the previous one, or hasn't seen yet what the user has changed at
 * another computer. The values are restored before any script reads them.
 */
const restoreStorage = ({ mark, isShared }: Pick<StorageBackup, "mark" | "isShared">) => `try {
		if (localStorage.getItem("shell-kept") !== ${JSON.stringify(mark)}) {
			const request = new XMLHttpRequest();
			request.open("GET", ${JSON.stringify(storagePath)}, false);
			request.send();
			for (const [key, value] of Object.entries(JSON.parse(request.responseText))) {
				if (${isShared} || localStorage.getItem(key) === null) {
					localStorage.setItem(key, value);
				}
			}
			localStorage.setItem("shell-kept", ${JSON.stringify(mark)});
		}
	} catch {}`;

/** Without a screen, a locked pointer jumps back to its corner after each move, and moves are lost on a busy machine. */
const refusePointerLock = `Element.prototype.requestPointerLock = () => Promise.reject(new DOMException("There is no screen.", "NotSupportedError"));`;
