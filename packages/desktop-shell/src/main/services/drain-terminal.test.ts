import { spawn } from "node-pty";
import { expect, test } from "vitest";
import { drainTerminal } from "./drain-terminal.ts";

function waste(milliseconds: number) {
	const end = performance.now() + milliseconds;
	while (performance.now() < end);
}

test("a program's output is whole although it is read slowly", async () => {
	const program = spawn("seq", ["-f", "ü%.0f", "1", "30000"], {});
	drainTerminal(program);
	let output = "";
	program.onData((text) => {
		output += text;
		waste(3);
	});
	await new Promise((resolve) => program.onExit(resolve));
	expect(output).toBe(Array.from({ length: 30_000 }, (_, index) => `ü${index + 1}\r\n`).join(""));
});

test("what a program prints last is read although nobody was reading when it ended", async () => {
	const program = spawn("sh", ["-c", "echo first; sleep 0.1; seq 1000; exit 3"], {});
	drainTerminal(program);
	let output = "";
	program.onData((text) => {
		output += text;
		program.pause();
	});
	const { exitCode } = await new Promise<{ exitCode: number }>((resolve) => program.onExit(resolve));
	expect(output).toBe(["first", ...Array.from({ length: 1000 }, (_, index) => index + 1), ""].join("\r\n"));
	expect(exitCode).toBe(3);
});
