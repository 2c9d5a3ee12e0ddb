#!/usr/bin/env node
// The browser as on a busy machine: it gets each command of the main process 0.2 seconds late.
import { spawn } from "node:child_process";
import { Socket } from "node:net";

const isControlled = process.argv.includes("--remote-debugging-pipe");
const browser = spawn(process.env.KORVALE_TEST_BROWSER, process.argv.slice(2), {
	stdio: ["ignore", "ignore", "ignore", ...(isControlled ? ["pipe", 4] : [])],
});
browser.once("exit", (code) => process.exit(code ?? 1));
if (isControlled) {
	const commands = new Socket({ fd: 3 });
	commands.on("data", (data) => setTimeout(() => browser.stdio[3].write(data), 200));
	commands.on("close", () => browser.stdio[3].end());
	browser.stdio[3].on("error", () => {});
}
