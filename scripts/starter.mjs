// Whoever ends `npm start` means the application. npm passes some signals on, and dies of others alone.
import { execFileSync } from "node:child_process";
import { readFileSync } from "node:fs";

/** Of a process: its parent's number and its own name. */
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

/** npm, and the shell that it may have put in between. */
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

function isAlive(id) {
	try {
		process.kill(id, 0);
		return true;
	} catch (error) {
		return error.code === "EPERM";
	}
}

/** Ends this process, as a logout would, soon after whoever started it has gone. */
export function endWithStarter() {
	const starters = findStarters();
	const timer = setInterval(() => {
		// A shell whose npm has died belongs to somebody else now, and so does this process without its shell.
		if (!starters.every(isAlive)) {
			clearInterval(timer);
			process.kill(process.pid, "SIGTERM");
		}
	}, 500);
	timer.unref();
}
