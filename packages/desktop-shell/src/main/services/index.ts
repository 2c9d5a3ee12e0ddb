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

/** Who answers which request. */
export function createHandlers(shell: RunningShell): { [K in keyof ShellRequests]: Handler<K> } {
	const { guard, options } = shell;
	return {
		...files,
		...createDialogs(guard),
		...createSystem(shell),
		...createSecrets(guard, options.name, shell.profileFolder),
		"storage.keep": (_, changes) => shell.storage.change(changes),
		...createWindowActions(shell),
		...createTerminals(guard),
		...createProcesses(guard),
		...watchers,
		...servers,
		...images,
		...createWorkers(options),
		...archives,
		...digests,
		...modules,
	};
}
