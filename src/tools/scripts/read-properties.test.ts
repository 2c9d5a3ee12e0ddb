/*
 * Checks that scripts with the same compiled file wait for each other, and that one without end is
 * given up. No worker runs: each request is noted in `log` and answered after 100 ms, and ending a
 * worker notes "ended", so the log shows the order of the work. Fake timers stand for the delays.
 */
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { readScriptProperties, type ScriptWorkerMessage } from "./read-properties.ts";

const log: string[] = [];

vi.mock("desktop-shell/page", async () => ({
	...(await import("../../../tests/support/file-shell.ts")),
	files: { realPath: async (path: string) => path }, // takes no time
	workers: { start: () => ({ terminate: () => log.push("ended") }) },
}));
vi.mock("../worker.ts", () => ({
	/** A script "loop.ts" never comes to an end. */
	async executeSimpleWorker(_: object, message: ScriptWorkerMessage) {
		log.push(message.action === "compile" ? `compile ${message.srcAbsolutePath}` : "extract");
		// Only the extraction hangs. Compiling has to succeed, since the result takes its
		// `sources` from there.
		await (message.outputAbsolutePath.includes("loop") && message.action === "extract"
			? new Promise(() => {})
			: new Promise((resolve) => setTimeout(resolve, 100)));
		return message.action === "extract"
			? { output: [] }
			: { success: !message.srcAbsolutePath.includes("broken"), error: "a.ts:1:2: ERROR", sources: ["a.ts"] };
	},
}));

beforeEach(() => {
	log.length = 0;
	vi.useFakeTimers();
});
afterEach(() => {
	vi.useRealTimers();
});

test("scripts that are compiled into one file take turns, also after one that can't be compiled", async () => {
	const results = Promise.allSettled(["a/broken.ts", "a_broken.ts", "a/b.ts"].map((path) => readScriptProperties(path, "out.cjs")));
	await vi.runAllTimersAsync();
	expect((await results).map(({ status }) => status)).toEqual(["rejected", "rejected", "fulfilled"]);
	// Each request has a worker of its own, which ends before the next one starts. A script that
	// can't be compiled never gets to "extract", but still lets the next one in.
	expect(log).toEqual(["compile a/broken.ts", "ended", "compile a_broken.ts", "ended", "compile a/b.ts", "ended", "extract", "ended"]);
});

test("a script that runs for ever is given up, and its worker ends", async () => {
	const result = readScriptProperties("loop.ts", "loop.cjs");
	// 100 ms for compiling and then the full 30 s for the extraction: the limit counts for each
	// request by itself.
	await vi.advanceTimersByTimeAsync(31_000);
	expect(await result).toEqual({ output: null, problem: "It didn't finish within 30 seconds.", sources: ["a.ts"] });
	expect(log.at(-1)).toBe("ended");
});
