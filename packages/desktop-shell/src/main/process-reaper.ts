import { type ChildProcess, spawn } from "node:child_process";

/**
 * What the reaper runs. As text, so that it needs no file of its own beside a bundled application.
 * Lines on its standard input: "+id" watch a process, "~id" one that ends by itself within three seconds,
 * "-id" it has ended, "!id" end it and all that it started.
 * When the input closes, the main process is gone, and all watched ones go too.
 */
const script = String.raw`
const { execFileSync } = require("node:child_process");
const fs = require("node:fs");
const watched = new Set();
const patient = new Set();

function listProcesses() {
	if (process.platform === "win32") {
		const lines = execFileSync("tasklist", ["/FO", "CSV", "/NH"], { encoding: "utf8", windowsHide: true }).trim().split("\r\n");
		return lines.map((line) => ({ id: +line.split('","')[1], parent: 0, group: 0, start: "" }));
	}
	if (process.platform !== "linux") {
		const lines = execFileSync("ps", ["-A", "-o", "pid=,ppid=,pgid=,lstart="], { encoding: "utf8" }).trim().split("\n");
		return lines.map((line) => line.trim().split(/\s+/)).map(([id, parent, group, ...start]) => ({ id: +id, parent: +parent, group: +group, start: start.join(" ") }));
	}
	return fs.readdirSync("/proc").filter((name) => /^\d+$/.test(name)).flatMap((id) => {
		try {
			const text = fs.readFileSync("/proc/" + id + "/stat", "latin1");
			const fields = text.slice(text.lastIndexOf(")") + 2).split(" ");
			return fields[0] === "Z" ? [] : [{ id: +id, parent: +fields[1], group: +fields[3], start: fields[19] }];
		} catch {
			return [];
		}
	});
}

/** The processes themselves, what they started, and what shares their session though its parent has ended. */
function familyOf(ids) {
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

function signal(id, name) {
	try {
		process.kill(id, name);
	} catch {}
}

function end(ids) {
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
process.stdin.on("data", (chunk) => {
	const lines = (rest + chunk).split("\n");
	rest = lines.pop();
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
		const left = listProcesses().filter(({ id }) => patient.has(id)).map(({ id }) => id);
		if (left.length === 0 || ++rounds > 60) {
			clearInterval(timer);
			end(left);
		}
	}, 50);
});
for (const name of ["SIGINT", "SIGTERM", "SIGHUP"]) {
	process.on(name, () => {});
}
`;

/**
 * A small process that outlives this one by a second: it ends what the main process started, also when that was killed.
 * Ending means the whole family: a shell's development server does not stay behind.
 */
export class ProcessReaper {
	/** Starts with the first process to watch. */
	private process: ChildProcess | undefined;

	private start(): ChildProcess {
		const reaper = spawn(process.execPath, ["-e", script], {
			stdio: ["pipe", "ignore", "ignore"],
			// A Ctrl+C in the terminal that the application was started from is not for it.
			detached: process.platform !== "win32",
			windowsHide: true,
		});
		reaper.unref();
		reaper.on("error", (error) => console.error("The reaper of child processes could not start.", error));
		reaper.stdin?.on("error", () => {});
		(reaper.stdin as unknown as { unref?: () => void }).unref?.();
		return reaper;
	}

	watch(id: number): void {
		this.tell(`+${id}`);
	}

	/** It sees the end of the main process itself, and has things to put in order first. */
	watchPatiently(id: number): void {
		this.tell(`~${id}`);
	}

	/** It ended by itself. */
	forget(id: number): void {
		this.tell(`-${id}`);
	}

	endFamily(id: number): void {
		this.tell(`!${id}`);
	}

	/** Nothing more to watch; whatever is still there goes. */
	end(): void {
		this.process?.stdin?.end();
	}

	private tell(line: string): void {
		this.process ??= this.start();
		if (this.process.stdin?.writable) {
			this.process.stdin.write(`${line}\n`);
		}
	}
}
