/*
 * Runs real programs through `startWithoutTerminal` and compares their whole output and exit code,
 * including the message for a program that can't be found.
 */
import { expect, test } from "vitest";
import { startWithoutTerminal } from "./plain-terminal.ts";

const run = (program: string, args: string[], typed = "") =>
	new Promise<{ output: string; exitCode: number }>((resolve) => {
		const terminal = startWithoutTerminal(program, args, "/", process.env);
		let output = "";
		terminal.onData((text) => {
			output += text;
		});
		terminal.onExit(({ exitCode }) => resolve({ output, exitCode }));
		terminal.write(typed);
	});

// A bare `exit` passes on the status of the last command, here the 3 of the subshell. Each "\r"
// reaches the shell as a line end, so it only adds empty lines.
test.each<[string, string, string[], string, object]>([
	["a command typed into a shell", "/bin/sh", [], "echo one; (exit 3)\n\rexit\n\r", { output: "one\n", exitCode: 3 }],
	["a program with its arguments", "printf", ["%s", "a b"], "", { output: "a b", exitCode: 0 }],
	["a program that does not exist", "/no/such", [], "", { output: 'The program "/no/such" was not found.\n', exitCode: 127 }],
])("without terminals, %s still runs to its end", async (_, program, args, typed, end) => {
	expect(await run(program, args, typed)).toEqual(end);
});
