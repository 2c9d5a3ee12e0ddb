/*
 * Lets a page control its own window. Most requests go straight to the window, while a few change
 * the state of the page or inform the shell. Dropped files take a longer way: their paths are
 * asked from the browser with debugging commands, one file after the other.
 */
import { requireDriveLetter, slashes } from "../file-access.ts";
import type { RunningShell } from "../shell.ts";
import { LoopGuard } from "../windows/loop-guard.ts";
import type { HandlersOf } from "./handlers.ts";

/**
 * The browser gives an `objectId` for objects only. The value undefined has none, which ends the
 * loop over dropped files.
 */
interface RemoteValue {
	result: { objectId?: string; value?: unknown };
}

/** All of them apply to the window of the page that has sent the request. */
export function createWindowActions(shell: RunningShell): HandlersOf<"window"> {
	return {
		"window.minimize": ({ window }) => window.minimize(),
		"window.toggleMaximize": ({ window }) => window.toggleMaximize(),
		"window.close": async ({ window }) => {
			await window.close();
		},
		"window.ready": ({ window }, kind) => window.report("ready", kind),
		"window.setTitle": ({ window }, title) => window.setTitle(title),
		"window.setProgress": ({ window }, fraction) => window.setProgress(fraction),
		"window.endLoops"({ window, page }, patience) {
			// The page has one guard at most, under the id 0. The old one ends first, so a new
			// patience replaces it, and 0 only switches it off.
			page.find(LoopGuard, 0)?.end();
			page.release(LoopGuard, 0);
			if (patience > 0) {
				page.own(0, new LoopGuard(window, patience));
			}
		},
		"window.showSite"({ page }, folder) {
			page.site = folder;
		},
		"window.allowPlugin": ({ window }, path) => window.fileAccess.allowPlugin(path),
		"window.answered": ({ page }, id) => page.forgetAnswer(id),
		"window.loaded": ({ window }) => window.report("loaded"),
		"window.focused": ({ window }) => {
			if (!window.pretending) {
				shell.noteFocus(window);
			}
		},
		"window.hidden": ({ window }) => window.keepFramesGoing(),
		"window.openDevTools": ({ window }) => window.openDevTools(),
		"window.accelerator": ({ window }, name) => shell.pressAccelerator(name, window),
		/** The page stores the dropped files in the global `key`. Only the browser knows their paths. */
		"window.droppedPaths": async ({ window }, key) => {
			const paths: string[] = [];
			// With two dropped files, the indexes 0 and 1 yield objects and 2 yields undefined, so
			// two paths are returned.
			for (let index = 0; ; index++) {
				// The key is quoted as JSON, so that special characters in it can't break the
				// expression. If the global doesn't exist, the list is empty.
				const expression = `self[${JSON.stringify(key)}]?.[${index}]`;
				const file = await window.command<RemoteValue>("Runtime.evaluate", { expression });
				const objectId = file?.result.objectId;
				if (!objectId) {
					return paths;
				}
				const info = await window.command<{ path: string }>("DOM.getFileInfo", { objectId });
				// The slashes are unified before the check. If the check throws, the whole request
				// fails and no partial list is returned.
				const path = slashes(info?.path ?? "");
				requireDriveLetter(path);
				paths.push(path);
			}
		},
	};
}
