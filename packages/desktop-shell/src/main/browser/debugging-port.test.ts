import { spawn } from "node:child_process";
import { readFileSync } from "node:fs";
import { createConnection } from "node:net";
import { join } from "node:path";
import { type Browser, chromium } from "playwright-core";
import { afterAll, beforeAll, expect, test } from "vitest";
import { WebSocket } from "ws";
import { openShell, type TestShell, type TestWindow } from "../../testing/open-shell.ts";

let shell: TestShell;
let page: TestWindow;
let address: string;

beforeAll(async () => {
	shell = await openShell();
	page = await shell.open();
	address = `http://127.0.0.1:${shell.shell.debuggingPort}`;
});

afterAll(() => shell?.end());

const connect = () => chromium.connectOverCDP(address);
const find = (browser: Browser) => browser.contexts()[0]!.pages()[0]!;

test("several tools work on the pages at once, and hear of new ones", async () => {
	const [first, second] = await Promise.all([connect(), connect()]);
	await find(first).evaluate(() => document.title.length);
	await find(second).evaluate(() => {
		document.body.innerHTML = "<button>Press</button>";
		document.body.onclick = () => Object.assign(globalThis, { pressed: true });
	});
	await find(first).getByRole("button", { name: "Press" }).click();
	expect(await page.run(() => (globalThis as unknown as { pressed: boolean }).pressed)).toBe(true);
	expect((await find(second).screenshot()).length).toBeGreaterThan(1000);

	const opened = first.contexts()[0]!.waitForEvent("page");
	const other = await shell.open();
	expect(await (await opened).evaluate(() => location.pathname)).toContain("page.html");
	await first.close();
	await other.window.close();
	await expect.poll(() => second.contexts()[0]!.pages().length).toBe(1);
	expect(await page.run(() => 1)).toBe(1);
	await second.close();
});

test("a tool finds the port in the profile, lists the pages and talks to one alone", async () => {
	const [port, path] = readFileSync(join(shell.folder, ".profile/DevToolsActivePort"), "utf8").split("\n");
	const version = await (await fetch(`http://localhost:${port}/json/version`)).json();
	expect(version.webSocketDebuggerUrl).toBe(`ws://localhost:${port}${path}`);
	const [target] = await (await fetch(`${address}/json`)).json();
	expect(target).toMatchObject({ type: "page", url: expect.stringContaining("page.html") });
	const socket = new WebSocket(target.webSocketDebuggerUrl);
	await new Promise((resolve) => socket.once("open", resolve));
	socket.send(JSON.stringify({ id: 7, method: "Runtime.evaluate", params: { expression: "6 * 7" } }));
	socket.send(JSON.stringify({ id: 8, method: "Runtime.nonsense" }));
	const answers: object[] = [];
	await new Promise<void>((resolve) => socket.on("message", (data) => answers.push(JSON.parse(String(data))) === 2 && resolve()));
	expect(answers).toEqual([
		{ id: 7, result: { result: { type: "number", value: 42, description: "42" } } },
		{ id: 8, error: { code: -32601, message: expect.stringContaining("nonsense") } },
	]);
	socket.terminate();
});

test.each([
	["127.0.0.1", "the browser's own inspector"],
	["::ffff:127.0.0.1", "a program that speaks the newer protocol only"],
])("at %s %s is served, though it names no host", async (host) => {
	const socket = createConnection(shell.shell.debuggingPort, host, () => socket.write("GET /json HTTP/1.1\r\n\r\n"));
	const answer = await new Promise((resolve) => socket.once("data", (data) => resolve(String(data))));
	socket.destroy();
	expect(answer).toMatch(/^HTTP\/1.1 200 OK\r\n.*content-length: \d+.*"webSocketDebuggerUrl": "ws:\/\/localhost:\d+\/devtools\/page\//is);
});

/** Only root can act as somebody else. */
test.skipIf(process.getuid?.() !== 0)("another account of the machine gets nothing", async () => {
	const script = `
		const answer = await fetch("${address}/json/list");
		const { hostname, port } = new URL("${address}");
		const link = (await import("node:http")).request({ hostname, port, path: "/devtools/browser", headers: {
			connection: "upgrade", upgrade: "websocket", "sec-websocket-version": 13, "sec-websocket-key": "AAAAAAAAAAAAAAAAAAAAAA==" } });
		link.on("upgrade", () => done("connected")).on("response", ({ statusCode }) => done(statusCode)).end();
		const done = async (outcome) => { console.log(answer.status, await answer.text(), outcome); process.exit(); };`;
	const stranger = spawn(process.execPath, ["--input-type=module", "-e", script], { uid: 65534, gid: 65534, cwd: "/", env: {} });
	let output = "";
	for (const stream of [stranger.stdout, stranger.stderr]) {
		stream.on("data", (text) => {
			output += text;
		});
	}
	await new Promise((resolve) => stranger.once("close", resolve));
	expect(output.trim()).toBe("500 This port only accepts the user account that runs the application. 403");
});
