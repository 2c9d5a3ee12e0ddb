/*
 * Runs both functions in a child process, breaks its output pipes, then lets it print, reject and
 * throw. The exit code shows whether it lived through all of that.
 */
import { spawn } from "node:child_process";
import { once } from "node:events";
import { readFileSync } from "node:fs";
import { fileURLToPath } from "node:url";
import { transformSync } from "esbuild";
import { expect, test } from "vitest";

const source = readFileSync(fileURLToPath(new URL("survive-errors.ts", import.meta.url)), "utf8");

/** Ends with 7, unless an error ends it first. */
const use = `
	surviveLostTerminal();
	surviveErrors();
	process.once("message", () => {
		console.log("a line");
		setTimeout(() => {
			console.error("another line");
			void Promise.reject(new Error("rejected"));
			setTimeout(() => { throw new Error("thrown"); });
			setTimeout(() => process.exit(7), 100);
		}, 50);
	});
	process.send("ready");
`;

test("neither a closed terminal nor an error that nobody catches ends the process", async () => {
	// The script is appended to the transformed module, so it calls the functions without an
	// import.
	const code = transformSync(source, { loader: "ts" }).code + use;
	const child = spawn(process.execPath, ["--input-type=module", "-e", code], { stdio: ["ignore", "pipe", "pipe", "ipc"] });
	await once(child, "message");
	// Both reading ends are gone before the child is told to print.
	child.stdout!.destroy();
	child.stderr!.destroy();
	child.send("go on");
	// Exit code and signal: 7 comes only from the script's own last timer.
	expect(await once(child, "exit")).toEqual([7, null]);
});
