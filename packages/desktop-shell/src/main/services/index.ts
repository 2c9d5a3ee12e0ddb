import type { ShellRequests } from "../../messages.ts";
import type { RunningShell } from "../shell.ts";
import { archives } from "./archives.ts";
import { createDialogs } from "./dialogs.ts";
import { digests } from "./digests.ts";
import { files } from "./files.ts";
import type { Handler } from "./handlers.ts";
import { images } from "./images.ts";
import { modules } from "./modules.ts";
import { createProcesses } from "./processes.ts";
import { createSecrets } from "./secrets.ts";
import { servers } from "./servers.ts";
import { createSystem } from "./system.ts";
import { createTerminals } from "./terminals.ts";
import { watchers } from "./watchers.ts";
import { createWindowActions } from "./window-actions.ts";
import { createWorkers } from "./workers.ts";

/** Request → the function that answers it. */
export function createHandlers(shell: RunningShell): { [K in keyof ShellRequests]: Handler<K> } {
	const { reaper, options } = shell;
	return {
		...files,
		...createDialogs(reaper),
		...createSystem(shell),
		...createSecrets(reaper, options.name, shell.profileFolder),
		"storage.keep": (_, changes) => shell.storage.change(changes),
		...createWindowActions(shell),
		...createTerminals(reaper),
		...createProcesses(reaper),
		...watchers,
		...servers,
		...images,
		...createWorkers(options),
		...archives,
		...digests,
		...modules,
	};
}
