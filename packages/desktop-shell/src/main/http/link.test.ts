/*
 * Lets a page run programs, a terminal and file calls while the server's end of its connections is
 * destroyed again and again, then checks that each result arrived complete and once. The sockets
 * are collected through Node's diagnostics channel, which reports each connection that a server of
 * this process accepts.
 */
import { subscribe, unsubscribe } from "node:diagnostics_channel";
import { readFileSync } from "node:fs";
import type { Socket } from "node:net";
import { join } from "node:path";
import { setTimeout as pause } from "node:timers/promises";
import { afterAll, beforeAll, expect, test } from "vitest";
import { openShell, type TestShell, type TestWindow } from "../../testing/open-shell.ts";

let shell: TestShell;
let page: TestWindow;
const connections = new Set<Socket>();
const note = (message: unknown) => connections.add((message as { socket: Socket }).socket);

/** As browsers do before the computer sleeps. */
async function cutOften(): Promise<void> {
	// The pauses grow from 0 to 630 ms, so the ten cuts spread over about 2.5 seconds, and later
	// ones leave the page more time to reconnect.
	for (let count = 0; count < 10; count++) {
		for (const connection of connections) {
			connection.destroy();
		}
		connections.clear();
		await pause(70 * count);
	}
}

beforeAll(async () => {
	// Subscribed before the shell starts, because the channel doesn't report connections that were
	// accepted earlier.
	subscribe("net.server.socket", note);
	shell = await openShell();
	page = await shell.open();
});

afterAll(async () => {
	unsubscribe("net.server.socket", note);
	await shell?.end();
});

test("a page whose connections are cut misses nothing, and nothing runs twice", async () => {
	const log = join(shell.folder, "log");
	// Not awaited yet: the cuts have to fall while this runs. The program and the terminal each
	// take at least 4 seconds, longer than the cutting.
	const busy = page.run(async ({ processes, terminals, files }, log) => {
		let output = "";
		const program = processes.run("sh", ["-c", "for i in $(seq 40); do echo $i; sleep 0.1; done"], {
			onOutput: (text) => {
				output += text;
			},
		});
		const terminal = await terminals.start("", "t", { file: "sh", args: ["-c", "sleep 4; exit 7"] });
		const exit = new Promise((resolve) => {
			terminal!.onExit = resolve;
		});
		for (let count = 0; count < 10; count++) {
			// Small by the link, large over HTTP, and one that blocks the page.
			await processes.run("sh", ["-c", `echo ${count} >> '${log}'`]).result;
			await files.write(`${log}.large`, String(count).repeat(200_000));
			files.listSync("/");
			await new Promise((resolve) => setTimeout(resolve, 50));
		}
		return { code: (await program.result).code, output, exit: await exit, large: (await files.read(`${log}.large`)).length };
	}, log);
	await cutOften();
	const numbers = (from: number, to: number) => Array.from({ length: to - from + 1 }, (_, index) => `${from + index}\n`).join("");
	expect(await busy).toEqual({ code: 0, output: numbers(1, 40), exit: 7, large: 200_000 });
	// Each call appended its number to the log, so a command that ran twice would show as a
	// repeated line, and a lost one as a gap.
	expect(readFileSync(log, "utf8")).toBe(numbers(0, 9));
});
