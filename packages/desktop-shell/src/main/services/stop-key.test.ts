/*
 * Checks `wouldStopOutput` on a real terminal, before and after its program switches flow control
 * off.
 */
import { spawn } from "node-pty";
import { expect, onTestFinished, test } from "vitest";
import { wouldStopOutput } from "./stop-key.ts";

test.runIf(process.platform === "linux")("Ctrl+S stops output only where no program uses the key itself", async () => {
	// The first `read` holds the shell back until the first check is done. The second keeps the
	// terminal open for the last one.
	const terminal = spawn("sh", ["-c", "read a; stty -ixon; echo ready; read b"], {});
	onTestFinished(() => terminal.kill());
	expect([wouldStopOutput(terminal, "\x13"), wouldStopOutput(terminal, "s")]).toEqual([true, false]);
	const isReady = new Promise<void>((resolve) => terminal.onData((text) => text.includes("ready") && resolve()));
	terminal.write("\r");
	await isReady;
	expect(wouldStopOutput(terminal, "\x13")).toBe(false);
});
