import { readdirSync, readFileSync } from "node:fs";

/** Seconds that a process and all that it has started have kept processors busy so far. */
export function readProcessorTime(processId) {
	const processes = new Map();
	for (const id of readdirSync("/proc").filter((name) => /^\d+$/.test(name))) {
		try {
			// The name in brackets may hold spaces.
			const fields = readFileSync(`/proc/${id}/stat`, "utf8")
				.replace(/^.*\) /s, "")
				.split(" ");
			processes.set(Number(id), { parent: Number(fields[1]), ticks: Number(fields[11]) + Number(fields[12]) });
		} catch {
			// It has just ended.
		}
	}
	const belongs = (id) => id === processId || (processes.has(id) && belongs(processes.get(id).parent));
	let ticks = 0;
	for (const [id, process] of processes) {
		if (belongs(id)) {
			ticks += process.ticks;
		}
	}
	return ticks / 100;
}
