// Terminating `npm start` should end the application, but npm only forwards some signals.
import { execFileSync } from "node:child_process";
import { mkdirSync, readFileSync, rmSync, statSync, writeFileSync } from "node:fs";
import { uptime } from "node:os";
import { dirname } from "node:path";
import { setTimeout } from "node:timers/promises";
import { canWrite } from "./install.mjs";

/** The parent's process id and the name of a process. */
function look(id) {
	if (process.platform === "linux") {
		const text = readFileSync(`/proc/${id}/stat`, "latin1");
		const end = text.lastIndexOf(")");
		return { parent: Number(text.slice(end + 2).split(" ")[1]), name: text.slice(text.indexOf("(") + 1, end) };
	}
	const [, parent, name] =
		/^\s*(\d+)\s+(.*)$/m.exec(execFileSync("ps", ["-o", "ppid=,comm=", "-p", String(id)], { encoding: "utf8" })) ?? [];
	return { parent: Number(parent), name };
}

/** npm, and the shell that it may have started in between. */
function findStarters() {
	if (!process.env.npm_lifecycle_event || process.platform === "win32") {
		return [];
	}
	try {
		const { parent, name } = look(process.ppid);
		return /(^|\/)(ba|da|z)?sh$/.test(name) ? [process.ppid, parent] : [process.ppid];
	} catch {
		return [process.ppid];
	}
}

/**
 * npm sets EDITOR to vi for all that it starts, if the user has chosen none. Git would then open that in the application's terminal
 * instead of the system's editor. Only Linux tells what npm was started with.
 */
export function dropEditorOfNpm() {
	try {
		const npm = findStarters().at(-1);
		if (npm && !/(^|\0)EDITOR=/.test(readFileSync(`/proc/${npm}/environ`, "latin1"))) {
			delete process.env.EDITOR;
		}
	} catch {
		// It stays.
	}
}

function isAlive(id) {
	try {
		process.kill(id, 0);
		return true;
	} catch (error) {
		return error.code === "EPERM";
	}
}

/** Ends this process, like a logout would, soon after the process that has started it has ended. */
export function endWithStarter() {
	const starters = findStarters();
	const timer = setInterval(() => {
		// If npm has been killed, its shell gets another parent. If the shell has ended, so does this process.
		if (!starters.every(isAlive)) {
			clearInterval(timer);
			process.kill(process.pid, "SIGTERM");
		}
	}, 500);
	timer.unref();
	// Ctrl+C and the end of the terminal reach this process, too. The application then asks about unsaved work, and decides itself.
	for (const signal of ["SIGINT", "SIGHUP"]) {
		process.once(signal, () => {
			clearInterval(timer);
			if (process.listenerCount(signal) === 0) {
				process.kill(process.pid, signal); // it hasn't started yet
			}
		});
	}
}

/** Only one start at a time installs and builds. The next one waits, and finds everything done. Returns a function that ends the turn. */
export async function takeTurn(file) {
	let isTold = false;
	for (;;) {
		try {
			mkdirSync(dirname(file), { recursive: true });
			writeFileSync(file, String(process.pid), { flag: "wx" });
			return () => rmSync(file, { force: true });
		} catch (error) {
			if (error.code !== "EEXIST" || !canWrite(dirname(file))) {
				return () => {}; // where nothing can be written, everything is installed
			}
		}
		while (isHeld(file)) {
			if (!isTold) {
				isTold = true;
				console.log("Another start is installing or building. Waiting for it…");
			}
			await setTimeout(200);
		}
	}
}

/** Milliseconds. */
const sign = 60_000;

/**
 * Tells whether an editor runs that was started with this file. If none does, it is this process from now on, which gives a sign each
 * minute: after a crash, any other program may get its id.
 */
export function noteRunning(file) {
	try {
		const holder = Number(readFileSync(file, "utf8"));
		if (holder !== process.pid && isAlive(holder) && statSync(file).mtimeMs > Date.now() - 3 * sign) {
			return true;
		}
	} catch {
		// This is the first start.
	}
	const note = () => {
		try {
			writeFileSync(file, String(process.pid));
		} catch {
			// Another account's file, or a full disk. Neither must keep the editor from starting.
		}
	};
	note();
	setInterval(note, sign).unref();
	return false;
}

/** A start that was killed leaves its file behind. After a restart of the computer or container, another process may have its id. */
function isHeld(file) {
	try {
		const holder = Number(readFileSync(file, "utf8"));
		const lifetime = holder === process.pid ? process.uptime() : uptime();
		if (statSync(file).mtimeMs > Date.now() - lifetime * 1000 && isAlive(holder)) {
			return true;
		}
		rmSync(file);
	} catch {
		// It has just ended.
	}
	return false;
}
