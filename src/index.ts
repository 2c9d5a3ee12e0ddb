// Entry of the main process: prepares the environment, starts the shell, then shows a project or the dashboard.
import { existsSync, readdirSync } from "node:fs";
import { join, parse } from "node:path";
import { createShell, type Shell } from "desktop-shell/main";
import { version } from "../package.json";
import { type Application, createApplication } from "./main-process/application.ts";
import { applicationFolder, buildFolder } from "./main-process/application-folder.ts";
import { sweepAgentSessions } from "./main-process/assistant/sessions.ts";
import { openDashboard } from "./main-process/dashboard.ts";
import { endWithTheWindows } from "./main-process/end.ts";
import { prepareEnvironment } from "./main-process/environment.ts";
import { readInstallation } from "./main-process/installation.ts";
import { openProject } from "./main-process/projects.ts";
import { startDevelopmentReloader } from "./main-process/reloader.ts";
import { answerRequests } from "./main-process/requests.ts";
import { completeSearchPath } from "./main-process/search-path.ts";
import { readProjectArgument, type Start, takeOverSecondStart } from "./main-process/second-start.ts";
import { showErrors } from "./main-process/show-errors.ts";
import { surviveErrors, surviveLostTerminal } from "./main-process/survive-errors.ts";
import { announceUpdate } from "./main-process/updates.ts";
import { registerScheme } from "./main-process/url-scheme.ts";
import { sendUsageHook } from "./main-process/usage-hooks.ts";
import { dashboardSize } from "./main-process/windows/dashboard-window.ts";
import { splashSize } from "./main-process/windows/editor-window.ts";
import { profileKey, trustedKey } from "./tools/local-keys.ts";
import { reasonOf } from "./tools/reason.ts";

surviveLostTerminal();

/** `npm run dev` runs the sources' latest state; every other start is that of an installed application. */
const isPackaged = !process.env.KORVALE_DEVELOPMENT;
/**
 * Read once, then used both for the environment and for the application.
 */
const installation = readInstallation(applicationFolder);
// Any text in `KORVALE_DEVELOPMENT` makes `isPackaged` false, even "0" or "false". Unset or empty
// means packaged.
prepareEnvironment(process.cwd(), isPackaged, installation);

/**
 * Declared before the shell is made, because `onSecondStart` reads it and may be called while
 * `createShell` is still under way. Undefined means that a start has to wait.
 */
let application: Application | undefined;
/** Starts that came before this one was ready. */
const earlyStarts: Start[] = [];

/**
 * Has to be known before the shell is made, as it decides the size of the first window. Further
 * down it also decides what is opened.
 */
const projectFile = await readProjectArgument({ commandLine: process.argv, workingFolder: process.cwd() });
const shell = await createShell({
	name: "korvale-editor",
	title: "Korvale Editor",
	version,
	applicationFolder,
	isPackaged,
	programs: { reaper: join(buildFolder, "main/reaper.js"), worker: join(buildFolder, "main/worker.js") },
	icon: join(applicationFolder, "assets/icon.png"),
	firstWindow: projectFile ? splashSize : dashboardSize,
	workers: findWorkers(join(buildFolder, "main/workers")),
	workerMemory: { script: 512 },
	localKeys: [profileKey, trustedKey],
	// Answers at once with a text, while the takeover goes on by itself. Before the application
	// exists, the start is queued and the text lacks the hint about unseen windows.
	onSecondStart: (start) => {
		if (application) {
			// Nobody awaits this, so a failure has to be caught here or it would become an
			// unhandled rejection.
			takeOverSecondStart(application, start).catch(console.error);
		} else {
			earlyStarts.push(start);
		}
		return `Korvale Editor is already running, as process ${process.pid}.\n${application ? describeUnseen(application.shell) : ""}`;
	},
}).catch((error) => {
	console.error(`Korvale Editor can't start: ${reasonOf(error)}`);
	process.exit(1);
});
// No shell, but no error either: the process ends with code 0, where a failure above ends it with
// 1.
if (!shell) {
	process.exit(0);
}

// From here on a second start is taken over directly, even while the first window is still being
// opened. Those queued earlier wait for the loop below.
application = createApplication(shell, installation, `${buildFolder}/pages`);
showErrors(application);
answerRequests(application);
endWithTheWindows(application);
if (process.env.DEBUG) {
	startDevelopmentReloader(application, buildFolder);
}

// The text is empty when there is a display; without this check an empty line would be printed.
if (shell.headless) {
	console.log(describeUnseen(shell));
}

await (projectFile ? openProject(application, projectFile) : openDashboard(application));
// Reached only once the project or dashboard has been opened: a rejection in the line before ends
// the run of this module.
surviveErrors();

// In order of arrival, each finished before the next begins. The list can't grow meanwhile, as
// `application` is set.
for (const start of earlyStarts) {
	await takeOverSecondStart(application, start);
}
// None of the steps from here on is awaited, and they begin after the first window and the queued
// starts have been dealt with.
application.searchPath = completeSearchPath();
sweepAgentSessions();
if (!process.env.KORVALE_PROFILE) {
	// A copy with a profile of its own, as tests start it, must not take over the URL scheme from the user's.
	registerScheme([process.execPath, process.argv[1]!]).catch((error) =>
		console.error("The address scheme could not be registered.", error),
	);
}
announceUpdate(application).catch(() => {});
// The detail reads, for example, "linux x64".
sendUsageHook(application, "launch", `${process.platform} ${process.arch}`);

/** How to see windows that have no display. */
function describeUnseen({ headless, debuggingPort }: Shell): string {
	// The `ssh` command forwards the port under its own number, so the address to add is the same
	// on this machine and on another.
	return headless
		? `No display here, so the windows run unseen. To see and use them, open chrome://inspect in a Chromium on this machine, and add localhost:${debuggingPort} under "Configure...".\nFrom another machine, first run there: ssh -L ${debuggingPort}:127.0.0.1:${debuggingPort} <this machine>`
		: "";
}

/** Scripts that windows start as workers of this process, by name. */
function findWorkers(folder: string): Record<string, string> {
	// Without the folder there are simply no workers, where `readdirSync` alone would throw.
	// Source maps, which end in ".js.map", are left out.
	const files = existsSync(folder) ? readdirSync(folder).filter((name) => name.endsWith(".js")) : [];
	// Just the last extension goes: "script.js" is listed as "script", "a.b.js" as "a.b".
	return Object.fromEntries(files.map((file) => [parse(file).name, join(folder, file)]));
}
