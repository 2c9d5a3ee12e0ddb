import { arch, availableParallelism, homedir, tmpdir } from "node:os";
import type { WindowBootstrap } from "../../messages.ts";
import { bootstrapGlobal, pendingMicrotasks, storagePath } from "../../urls.ts";
import { slashes } from "../file-access.ts";
import type { ShellOptions } from "../types.ts";

/** Tells a page what it is and gives it the window's secret, before its own scripts run. Frames in it get nothing. */
export function writeBootstrapScript(
	host: string,
	{ version, applicationFolder, isPackaged, env = process.env }: ShellOptions,
	window: Pick<WindowBootstrap, "id" | "kind" | "secret" | "isOnDisplay" | "hasKeptStorage">,
	headless: boolean,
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
	${restoreStorage}
	${headless ? refusePointerLock : ""}
}`;
}

/**
 * A script without an end is ended with all microtasks of its turn. Libraries that wait so for their next drawing would
 * never draw again, so whatever was lost can be run after all.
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

/** A storage without the mark is new: the browser has lost the one before. Its values come back before any script reads them. */
const restoreStorage = `try {
		if (localStorage.getItem("shell-kept") === null) {
			const request = new XMLHttpRequest();
			request.open("GET", ${JSON.stringify(storagePath)}, false);
			request.send();
			for (const [key, value] of Object.entries(JSON.parse(request.responseText))) {
				if (localStorage.getItem(key) === null) {
					localStorage.setItem(key, value);
				}
			}
			localStorage.setItem("shell-kept", "");
		}
	} catch {}`;

/** Without a screen a locked pointer jumps back to its corner after each move, and moves get lost on a busy machine. */
const refusePointerLock = `Element.prototype.requestPointerLock = () => Promise.reject(new DOMException("There is no screen.", "NotSupportedError"));`;
