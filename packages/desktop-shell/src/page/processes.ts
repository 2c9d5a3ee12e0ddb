/*
 * Starts programs through the link and hands their output to whoever started them. The id made
 * here ties together the run request, the output messages and a later kill.
 */
import type { RunOptions, RunResult } from "../messages.ts";
import { on, request, send } from "./link.ts";

type OutputListener = (text: string, stream: "stdout" | "stderr") => void;

const outputs = new Map<number, OutputListener>();
let lastId = 0;

on("processes.output", (id, text, stream) => outputs.get(id)?.(text, stream));

export const processes = {
	/** Runs a program without a shell. The promise only rejects when the program can't be started. */
	run(
		program: string,
		args: string[],
		options: RunOptions & { onOutput?: OutputListener } = {},
	): { result: Promise<RunResult>; kill(): void } {
		const { onOutput, ...rest } = options;
		const id = ++lastId;
		// Registered before the request, so that even the first output finds its listener.
		if (onOutput) {
			outputs.set(id, onOutput);
		}
		// The listener goes whether the run succeeds or fails; output that arrives later is
		// ignored.
		const result = request("processes.run", id, program, args, rest, onOutput !== undefined).finally(() => outputs.delete(id));
		return { result, kill: () => send("processes.kill", id) };
	},
};
