/*
 * Handlers for what a page asks of the desktop: trash, file manager, browser, sound and processes.
 * Most of them start a program of the system through `startAlone`, which reports failure by an
 * exit code and doesn't reject, so callers may ignore its promise. `createSystem` also remembers
 * one companion process per window, whose id stands for the window's lifetime.
 */
import { spawn } from "node:child_process";
import { dirname } from "node:path";
import { pathToFileURL } from "node:url";
import type { RunningShell } from "../shell.ts";
import type { Window } from "../windows/window.ts";
import { windowsProgram } from "./dialog-programs.ts";
import { findProgram } from "./find-program.ts";
import type { HandlersOf } from "./handlers.ts";
import { trashItems } from "./trash.ts";

/** Runs a program of the system, such as the browser, which continues when the application ends. Resolves with its exit code. */
export function startAlone(program: string, args: string[], verbatim = false): Promise<number> {
	return new Promise((resolve) => {
		// All three are needed for the program to go on alone: no shared streams, a process group
		// of its own, and `unref` below, so that this process doesn't wait for it.
		const child = spawn(program, args, { stdio: "ignore", detached: true, windowsVerbatimArguments: verbatim });
		// A program that can't be started emits `error`. 127 is what shells return for a command
		// that wasn't found.
		child.once("error", () => resolve(127));
		// The code is null if a signal ended the program.
		child.once("exit", (code) => resolve(code ?? 1));
		child.unref();
	});
}

/** Only web URLs and mail addresses, because anything else could start a program. */
export function openUrl(text: string): void {
	const url = URL.canParse(text) ? new URL(text) : undefined;
	if (!url || !["http:", "https:", "mailto:"].includes(url.protocol)) {
		return;
	}
	const commands: Partial<Record<NodeJS.Platform, [string, string[]]>> = {
		darwin: ["/usr/bin/open", [url.href]],
		win32: [windowsProgram("rundll32.exe"), ["url.dll,FileProtocolHandler", url.href]],
	};
	const [program, args] = commands[process.platform] ?? ["xdg-open", [url.href]];
	void startAlone(program, args).then((code) => {
		if (code !== 0) {
			// Names only the origin, so the path and query of the address stay out of the log.
			console.error(
				`The browser could not be opened on ${url.protocol === "mailto:" ? "a mail address" : url.origin} (${program} ended with ${code}).`,
			);
		}
	});
}

async function showItem(path: string): Promise<void> {
	if (process.platform === "darwin") {
		await startAlone("/usr/bin/open", ["-R", path]);
		return;
	}
	if (process.platform === "win32") {
		// Explorer parses its command line itself. File names can't contain quotes.
		await startAlone(windowsProgram("../explorer.exe"), [`/select,"${path.replaceAll("/", "\\")}"`], true);
		return;
	}
	// The message uses commas to separate the items.
	const url = pathToFileURL(path).href.replaceAll(",", "%2C");
	const service = ["--dest=org.freedesktop.FileManager1", "/org/freedesktop/FileManager1", "org.freedesktop.FileManager1.ShowItems"];
	// `--print-reply` makes the program wait for an answer, so that a missing file manager service
	// leads to a failure code. The last argument is an empty startup id.
	const code = await startAlone("dbus-send", ["--session", "--print-reply", ...service, `array:string:${url}`, "string:"]);
	if (code !== 0) {
		// Opens the containing folder instead, without selecting the item.
		await startAlone("xdg-open", [dirname(path)]);
	}
}

function beep(): void {
	if (process.platform === "darwin") {
		void startAlone("/usr/bin/osascript", ["-e", "beep"]);
	} else if (process.platform === "win32") {
		// `Play` returns at once. Without the pause, PowerShell could end before the sound is
		// heard.
		const command = "[System.Media.SystemSounds]::Beep.Play(); Start-Sleep -Milliseconds 300";
		void startAlone(windowsProgram("WindowsPowerShell/v1.0/powershell.exe"), ["-NoProfile", "-Command", command]);
	} else if (findProgram("canberra-gtk-play")) {
		void startAlone("canberra-gtk-play", ["-i", "bell"]);
	} else if (process.stdout.isTTY) {
		process.stdout.write("\u0007");
	}
}

function isProcessAlive(id: number): boolean {
	// For `process.kill`, 0 and negative numbers stand for process groups, not for single
	// processes.
	if (!Number.isInteger(id) || id <= 0) {
		return false;
	}
	try {
		// Signal 0 only tests whether the process can be signalled and doesn't disturb it. An
		// error counts as not alive.
		process.kill(id, 0);
		return true;
	} catch {
		return false;
	}
}

/** A process that runs exactly as long as the window is open. It ends when its input is closed, even if this process is killed. */
function startCompanion(window: Window): number {
	// Both programs do nothing but read their input until it ends.
	const [program, args] = process.platform === "win32" ? [process.execPath, ["-e", "process.stdin.resume()"]] : ["/bin/cat", []];
	const companion = spawn(program, args, {
		stdio: ["pipe", "ignore", "ignore"],
		windowsHide: true,
		detached: process.platform !== "win32",
	});
	companion.on("error", (error) => console.error("The window's companion process could not start.", error));
	companion.unref();
	window.on("closed", () => companion.stdin.destroy());
	// Without a process, the id is 0, for which `isProcessAlive` returns false.
	return companion.pid ?? 0;
}

export function createSystem(shell: RunningShell): HandlersOf<"system"> {
	// Weak, so that the map doesn't keep closed windows in memory.
	const companions = new WeakMap<Window, number>();
	return {
		"system.trash": async ({ window: { fileAccess } }, paths) => {
			// A path that is refused doesn't hold back the others. With one allowed and one
			// refused path, the first still goes to the trash, and the result is false.
			const entries = await Promise.allSettled(paths.map((path) => fileAccess.resolveToChange(path)));
			const allowed = entries.flatMap((entry) => (entry.status === "fulfilled" ? entry.value : []));
			// Joins the failures of both steps: paths that were refused and items that could not
			// be moved.
			const results = [...entries, ...(await Promise.allSettled(trashItems(allowed, shell.reaper)))];
			const failures = results.filter((result) => result.status === "rejected");
			for (const { reason } of failures) {
				console.error("Not everything could be moved to the trash.", reason);
			}
			return failures.length === 0;
		},
		"system.executablePath": () => process.execPath.replaceAll("\\", "/"),
		"system.showItem": (_, path) => showItem(path),
		"system.openUrl": (_, url) => openUrl(url),
		"system.beep": () => beep(),
		"system.processId": ({ window }) => {
			// Later calls for the same window get the same id, even if it is 0, so a failed start
			// isn't repeated.
			const id = companions.get(window) ?? startCompanion(window);
			companions.set(window, id);
			return id;
		},
		"system.isProcessAlive": (_, id) => isProcessAlive(id),
		"system.quit": () => shell.emit("quit-requested"),
	};
}
