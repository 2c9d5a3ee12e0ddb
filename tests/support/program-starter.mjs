import { execFile } from "node:child_process";

// Starting a program copies the memory tables of the process that does it: from a test's process it takes several times as long as from
// this small one.

process.on("message", ({ id, program, args, input, options }) => {
	const child = execFile(program, args, options, (error, stdout, stderr) => process.send({ id, code: error ? 1 : 0, stdout, stderr }));
	child.stdin.on("error", () => {}).end(input); // it may have ended before it was read
});
