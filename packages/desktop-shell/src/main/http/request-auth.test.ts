/*
 * Sends hand-made HTTP and WebSocket requests to a running shell and checks which of them it
 * answers. One shell with two windows serves all tests; its port, session cookie and a sample file
 * are set up once before them. Requests start out with the right host and cookie, and a case then
 * changes or drops what it is about. Later tests cover which scripts and frames a game may load,
 * the debugging port, and where secrets must not appear.
 */
import { mkdirSync, writeFileSync } from "node:fs";
import { type IncomingHttpHeaders, request } from "node:http";
import { dirname, join } from "node:path";
import { afterAll, beforeAll, expect, onTestFinished, test, vi } from "vitest";
import { WebSocket } from "ws";
import { openShell, type TestShell, type TestWindow } from "../../testing/open-shell.ts";
import { linkPath, requestPath, windowHeader } from "../../urls.ts";
import type { RunningShell } from "../shell.ts";
import type { Window } from "../windows/window.ts";

let shell: TestShell;
let page: TestWindow;
let other: TestWindow;
let port: number;
let cookie: string;
let file: string;

beforeAll(async () => {
	shell = await openShell();
	page = await shell.open();
	other = await shell.open();
	const running = shell.shell as RunningShell;
	port = running.port;
	cookie = `shell-session=${running.session}`;
	file = join(shell.folder, "wood.png");
	writeFileSync(file, "bytes of a picture");
});

afterAll(() => shell?.end());

const host = "shell-test.localhost";

interface Attempt {
	method?: string;
	path?: string;
	headers?: Record<string, string>;
	body?: string | Buffer;
}

interface Answer {
	status: number;
	text: string;
	headers: IncomingHttpHeaders;
}

/**
 * Sends one request and collects the whole answer. Without arguments, it is a valid GET of the
 * sample file.
 */
function attempt({ method = "GET", path = file, headers = {}, body }: Attempt): Promise<Answer> {
	return new Promise((resolve, reject) => {
		// Headers of the caller replace the defaults, and an empty value removes the header:
		// `cookie: ""` sends no cookie at all, not an empty one.
		const all = Object.fromEntries(Object.entries({ host, cookie, ...headers }).filter(([, value]) => value !== ""));
		const outgoing = request({ host: "127.0.0.1", port, method, path, headers: all }, (response) => {
			let text = "";
			response.on("data", (chunk) => {
				text += chunk;
			});
			response.on("end", () => resolve({ status: response.statusCode ?? 0, text, headers: response.headers }));
		});
		outgoing.on("error", reject);
		outgoing.end(body);
	});
}

/**
 * Passing the secret of another window gives an id and a secret that are each real but don't
 * belong together.
 */
const credentials = (window: TestWindow, secret = (window.window as Window).secret) => `${window.window.id}.${secret}/some-document`;
const ask = (name: string, ...args: unknown[]) => JSON.stringify([name, args]);

// The attempts are functions because the table is built before `beforeAll` has set the port, file
// and windows. The oversized request only declares 2 ** 31 bytes and sends none, so the 413 has to
// come without waiting for the body.
test.each<[string, number, () => Attempt]>([
	["a file with everything right", 200, () => ({})],
	["a foreign host", 403, () => ({ headers: { host: "evil.example" } })],
	["the bare loopback address as host", 403, () => ({ headers: { host: `127.0.0.1:${port}` } })],
	["a foreign origin", 403, () => ({ headers: { origin: "http://evil.example" } })],
	["the origin of an opaque page", 403, () => ({ headers: { origin: "null" } })],
	["a foreign site without an origin", 403, () => ({ headers: { "sec-fetch-site": "cross-site" } })],
	["a file without the session's cookie", 403, () => ({ headers: { cookie: "" } })],
	["a file with another cookie", 403, () => ({ headers: { cookie: "shell-session=0123" } })],
	["a service worker", 403, () => ({ headers: { "service-worker": "script" } })],
	["a request without a secret", 403, () => ({ method: "POST", path: requestPath, body: ask("files.exists", file) })],
	[
		"a request with the secret of another window",
		403,
		() => ({
			method: "POST",
			path: requestPath,
			headers: { [windowHeader]: credentials(page, (other.window as Window).secret) },
			body: ask("files.exists", file),
		}),
	],
	[
		"an oversized request",
		413,
		() => ({
			method: "POST",
			path: requestPath,
			headers: { [windowHeader]: credentials(other), "content-length": String(2 ** 31) },
		}),
	],
])("%s gets %i, and the page's next call works", async (_, status, make) => {
	expect((await attempt(make())).status).toBe(status);
	// One synchronous and one asynchronous call, to show that the refusal hasn't disturbed the
	// page's own access.
	expect(await page.run(({ files }, path) => files.existsSync(path), file)).toBe(true);
	expect(await page.run(({ files }, path) => files.readText(path), file)).toBe("bytes of a picture");
});

test("text of strangers in a game reaches no scripts but the game's own, and no document with the application's rights", async () => {
	const project = join(shell.folder, "project");
	const plugin = join(shell.folder, "plugin/index.js");
	const own = join(dirname((page.window as Window).url), "page.js");
	const scripts = [`${project}/public/level.js`, `${project}/node_modules/library/index.js`, plugin, `${shell.folder}/Downloads/tool.js`];
	for (const path of scripts) {
		mkdirSync(dirname(path), { recursive: true });
		writeFileSync(path, "");
	}
	// Taken literally, this path begins in the folder of the application's page, but once "%2f" is
	// decoded, its ".." leads out of there.
	const crooked = `${dirname(own)}/..%2fDownloads/tool.js`;
	const list = async (asker: string) => {
		// With an empty asker the referer is empty too, and `attempt` then leaves the header out.
		const headers = { "sec-fetch-dest": "script", referer: asker && `http://${host}${asker}` };
		const answers = await Promise.all([...scripts, own, crooked].map((path) => attempt({ path, headers })));
		return answers.map(({ status }) => status);
	};
	const game = `${project}/public/`;
	await page.window.setProject(project);
	// The statuses follow the order of the list: two scripts of the project, the plug-in, the
	// download, the application's own script, the crooked path. Before the project is trusted,
	// even its own scripts are refused.
	expect(await list(game)).toEqual([403, 403, 403, 403, 403, 403]);
	await page.window.trustProject();
	expect(await list(game)).toEqual([200, 200, 403, 403, 403, 403]);
	// A request that doesn't tell who asks gets no more than the game does: the application's own
	// script stays refused.
	expect(await list("")).toEqual([200, 200, 403, 403, 403, 403]);
	await page.run(({ currentWindow }, plugin) => currentWindow.allowPlugin(plugin), plugin);
	// Asked by the application's page, the allowed plug-in and the page's own script now load,
	// while the download and the crooked path are still refused.
	expect(await list((page.window as Window).url)).toEqual([200, 200, 200, 403, 200, 403]);
	const frame = (path: string, asker: string) =>
		attempt({ path, headers: { "sec-fetch-dest": "iframe", referer: `http://${host}${asker}` } });
	// Only the header counts here. "sandbox" without further words gives the framed document an
	// opaque origin and keeps its scripts from running.
	expect((await frame(crooked, game)).headers["content-security-policy"]).toBe("sandbox");
	expect((await frame((page.window as Window).url, game)).status).toBe(403);
	expect((await frame((page.window as Window).url, own)).status).toBe(200);
});

// The first two fail by their origin, whatever they say; the third has the right origin, so only
// its greeting can give it away.
test.each([
	["without an origin", {}, ""],
	["from a foreign origin", { origin: "http://evil.example" }, ""],
	["without the secret", { origin: `http://${host}` }, "1.guess/document"],
])("a link %s is closed unheard", async (_, headers, hello) => {
	const socket = new WebSocket(`ws://127.0.0.1:${port}${linkPath}`, { headers: { host, cookie, ...headers } });
	const answers: string[] = [];
	socket.on("open", () => {
		// The request follows at once, without waiting for a reply to the greeting, so a server
		// that handled messages before checking the greeting would be caught answering.
		socket.send(hello);
		socket.send(JSON.stringify([["request", 1, "files.exists", [file]]]));
	});
	socket.on("message", (data) => answers.push(String(data)));
	// A refused handshake emits "error", which would be thrown if nobody listened. "close" follows
	// it, so the wait below ends in either case.
	socket.on("error", () => {});
	await new Promise((resolve) => socket.once("close", resolve));
	expect(answers).toEqual([]);
});

test("a page on a busy machine may take minutes until it introduces itself", async () => {
	// Has to come before the connection is opened, since timers that were started with the real
	// functions wouldn't move with the fake clock. Only these two functions are replaced.
	vi.useFakeTimers({ toFake: ["setTimeout", "clearTimeout"] });
	onTestFinished(() => void vi.useRealTimers());
	const socket = new WebSocket(`ws://127.0.0.1:${port}${linkPath}`, { headers: { host, cookie, origin: `http://${host}` } });
	onTestFinished(() => socket.terminate());
	await new Promise((resolve) => socket.once("open", resolve));
	vi.advanceTimersByTime(4 * 60_000);
	socket.send(credentials(other));
	socket.send(JSON.stringify([["request", 1, "files.exists", [file]]]));
	const answer = await new Promise((resolve, reject) => {
		// The first message greets the page.
		socket.once("message", () => socket.once("message", (data) => resolve(String(data))));
		// Reports a closed link at once instead of waiting for the test to time out. Closing the
		// socket after the test has no effect here, as the promise is settled by then.
		socket.once("close", () => reject(new Error("The link was closed.")));
	});
	expect(answer).toBe('[["reply",1,true]]');
});

test("the debugging port answers this machine's own tools only", async () => {
	const { debuggingPort } = shell.shell;
	const own = `127.0.0.1:${debuggingPort}`;
	const ask = (headers: object, path = "/json/list") =>
		new Promise((resolve) => {
			const options = { host: "127.0.0.1", port: debuggingPort, path, headers: { host: own, ...headers } };
			request(options, (response) => resolve(response.resume().statusCode)).end();
		});
	expect(await Promise.all([ask({}), ask({ "sec-fetch-site": "none" }), ask({ origin: `http://${own}` })])).toEqual([200, 200, 200]);
	const [{ id, webSocketDebuggerUrl }] = await (await fetch(`http://${own}/json/list`)).json();
	// Each request differs from the accepted ones in a single header, and asks to close a real
	// page.
	for (const stranger of [{ host: "evil.example" }, { origin: "http://evil.example" }, { "sec-fetch-site": "cross-site" }]) {
		expect(await ask(stranger, `/json/close/${id}`)).toBe(500);
	}
	// Resolves to undefined if the socket opens, because `terminate` returns nothing, and to the
	// error's message if the handshake is refused.
	const refused = (origin?: string) =>
		new Promise((resolve) => {
			const socket = new WebSocket(webSocketDebuggerUrl, { origin });
			socket.on("open", () => resolve(socket.terminate()));
			socket.on("error", ({ message }) => resolve(message));
		});
	expect([await refused(), await refused("http://evil.example")]).toEqual([undefined, expect.stringContaining("403")]);
});

test("nothing secret stands in a URL or a command line", async () => {
	const { secret } = page.window as Window;
	// What any script in the page could see: its address, the readable cookies and the names of
	// all globals.
	const shown = await page.run(() => `${location.href} ${document.cookie} ${JSON.stringify(Object.getOwnPropertyNames(globalThis))}`);
	// "-ww" keeps long command lines from being cut off, which could hide a secret at their end.
	const { stdout } = await page.run(({ processes }) => processes.run("ps", ["-A", "-ww", "-o", "args="]).result);
	for (const text of [shown, stdout]) {
		expect(text).not.toContain(secret);
		// "shell-session=" has 14 characters, so this leaves the bare value, which is found even
		// where it stands without the cookie's name.
		expect(text).not.toContain(cookie.slice(14));
	}
	// Shows that the list really contains processes of this shell; on an empty list, the checks
	// above would pass without meaning anything.
	expect(stdout).toContain(shell.folder);
});
