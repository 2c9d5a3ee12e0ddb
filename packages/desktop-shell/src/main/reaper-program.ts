// What `ProcessReaper` starts: a program of its own, since it has to outlive the main process.
// Lines on its standard input: "+id" watch a process, "~id" one that ends by itself within three seconds,
// "-id" it has ended, "!id" end it and all that it started.
// When the input closes, the main process is gone, and all watched ones go too.
import { execFileSync } from "node:child_process";
import { readdirSync, readFileSync } from "node:fs";

interface ProcessEntry {
	id: number;
	parent: number;
	group: number;
	/** Tells a process from a later one that got the same id. */
	start: string;
}

const watched = new Set<number>();
const patient = new Set<number>();

function readLines(program: string, args: string[], newline: string): string[] {
	return execFileSync(program, args, { encoding: "utf8", windowsHide: true }).trim().split(newline);
}

function readLinuxProcess(id: string): ProcessEntry[] {
	try {
		const text = readFileSync(`/proc/${id}/stat`, "latin1");
		const [state, parent, , group, ...more] = text.slice(text.lastIndexOf(")") + 2).split(" ");
		return state === "Z" ? [] : [{ id: Number(id), parent: Number(parent), group: Number(group), start: more[15] ?? "" }];
	} catch {
		return [];
	}
}

function listProcesses(): ProcessEntry[] {
	if (process.platform === "win32") {
		const lines = readLines("tasklist", ["/FO", "CSV", "/NH"], "\r\n");
		return lines.map((line) => ({ id: Number(line.split('","')[1]), parent: 0, group: 0, start: "" }));
	}
	if (process.platform !== "linux") {
		const lines = readLines("ps", ["-A", "-o", "pid=,ppid=,pgid=,lstart="], "\n");
		return lines
			.map((line) => line.trim().split(/\s+/))
			.map(([id, parent, group, ...start]) => ({ id: Number(id), parent: Number(parent), group: Number(group), start: start.join(" ") }));
	}
	return readdirSync("/proc")
		.filter((name) => /^\d+$/.test(name))
		.flatMap(readLinuxProcess);
}

/** The processes themselves, what they started, and what shares their session though its parent has ended. */
function familyOf(ids: readonly number[]): ProcessEntry[] {
	const all = listProcesses();
	const family = new Set(ids);
	for (let size = -1; size !== family.size; ) {
		size = family.size;
		for (const { id, parent, group } of all) {
			if (family.has(parent) || ids.includes(group)) {
				family.add(id);
			}
		}
	}
	return all.filter(({ id }) => family.has(id) && id !== process.pid);
}

function signal(id: number, name: NodeJS.Signals): void {
	try {
		process.kill(id, name);
	} catch {}
}

function end(ids: readonly number[]): void {
	if (ids.length === 0) {
		return;
	}
	if (process.platform === "win32") {
		for (const id of ids) {
			try {
				execFileSync("taskkill", ["/PID", String(id), "/T", "/F"], { stdio: "ignore", windowsHide: true });
			} catch {}
		}
		return;
	}
	const family = familyOf(ids);
	for (const { id } of family) {
		signal(id, "SIGHUP");
	}
	let rounds = 0;
	const timer = setInterval(() => {
		const now = listProcesses();
		const left = family.filter((member) => now.some(({ id, start }) => id === member.id && start === member.start));
		rounds++;
		if (left.length === 0 || rounds === 20) {
			clearInterval(timer);
		}
		// One at a time: a second signal would end a script in the middle of its tidying up.
		for (const { id } of rounds === 10 || rounds === 20 ? left : []) {
			signal(id, rounds === 10 ? "SIGTERM" : "SIGKILL");
		}
	}, 50);
}

let rest = "";
process.stdin.setEncoding("utf8");
process.stdin.on("data", (chunk: string) => {
	const lines = (rest + chunk).split("\n");
	rest = lines.pop() ?? "";
	for (const line of lines) {
		const id = Number(line.slice(1));
		if (line[0] === "+") {
			watched.add(id);
		} else if (line[0] === "~") {
			patient.add(id);
		} else {
			watched.delete(id);
			if (line[0] === "!") {
				end([id]);
			}
		}
	}
});
// What is being ended keeps this process alive until it is done.
process.stdin.on("end", () => {
	end([...watched]);
	let rounds = 0;
	const timer = setInterval(() => {
		const left = listProcesses()
			.filter(({ id }) => patient.has(id))
			.map(({ id }) => id);
		if (left.length === 0 || ++rounds > 60) {
			clearInterval(timer);
			end(left);
		}
	}, 50);
});
for (const name of ["SIGINT", "SIGTERM", "SIGHUP"] as const) {
	process.on(name, () => {});
}
