import { spawn } from "node:child_process";
import { request } from "node:http";
import { createServer } from "node:net";
import type { ShellWindow } from "desktop-shell/main";
import { expect, onTestFinished, test, vi } from "vitest";
import { deliverSchemeUrl, endSignIn, startSignInListener } from "./sign-in.ts";

function createWindow() {
	const window = { closed: false, send: vi.fn(), restore: vi.fn(), focus: vi.fn() };
	// The listener uses no more of a window than this.
	return window as typeof window & ShellWindow;
}

interface Call {
	method?: string;
	path?: string;
	headers?: Record<string, string>;
	body?: string;
}

/** `fetch` would not let a test choose its `Host`. Each has a connection of its own: one that is kept may just have been closed. */
function call({ method = "GET", path = "/sketchfab/callback", headers = {}, body }: Call): Promise<{ status: number; text: string }> {
	return new Promise((resolve, reject) => {
		const options = { host: "localhost", port: 9542, method, path, headers: { host: "localhost:9542", ...headers }, agent: false };
		const sent = request(options, (response) => {
			let text = "";
			response.on("data", (chunk) => {
				text += chunk;
			});
			response.on("end", () => resolve({ status: response.statusCode!, text }));
		});
		sent.on("error", reject);
		sent.end(body);
	});
}

const origin = "http://localhost:9542";

/** Whether the callback page is kept from another account of the machine. Only root can ask as one. */
async function isStrangerRefused(): Promise<boolean> {
	const script = `fetch("${origin}/sketchfab/callback").then(({ status }) => process.exit(status === 403 ? 0 : 1))`;
	const stranger = spawn(process.execPath, ["-e", script], { uid: 65534, gid: 65534, cwd: "/", env: {} });
	return new Promise((resolve) => stranger.once("exit", (status) => resolve(status === 0)));
}

test("the answer of a sign-in reaches the window that asked last, once, and nobody else", async () => {
	const log = vi.spyOn(console, "log").mockImplementation(() => {});
	const [first, last] = [createWindow(), createWindow()];
	await Promise.all([startSignInListener(first, "0"), startSignInListener(last, "1")]);
	expect(log).toHaveBeenCalledWith(`OAuth callback server listening on ${origin}`);

	const refused: [Call, number][] = [
		[{ headers: { host: "evil.example:9542" } }, 403],
		[{ path: "/" }, 404],
		[{ method: "POST", headers: { origin: "https://evil.example" }, body: "#access_token=planted&state=1" }, 403],
		[{ method: "POST", body: "#access_token=planted&state=1" }, 403],
	];
	for (const [attempt, status] of refused) {
		expect(await call(attempt)).toMatchObject({ status });
	}
	if (process.getuid?.() === 0) {
		expect(await isStrangerRefused(), "a stranger could end the listener and take its place").toBe(true);
	}
	expect(last.send).not.toHaveBeenCalled();

	const page = await call({ path: "/sketchfab/callback?state=1" });
	expect(page).toMatchObject({ status: 200, text: expect.stringContaining("Authentication Successful") });
	last.send.mockImplementation(() => endSignIn("wrong state"));
	const bring = () => call({ method: "POST", headers: { origin }, body: "#access_token=secret&state=1" });
	expect(await bring()).toMatchObject({ status: 200, text: '{"problem":"wrong state"}' });
	expect((await bring()).text, "nobody waits for a second one").toContain("No window");
	expect(last.send.mock.calls).toEqual([["sign-in:callback", "korvale-editor://oauth#access_token=secret&state=1"]]);
	await vi.waitFor(() => expect(last.focus).toHaveBeenCalled());
	// It would take a maximized window its size.
	expect(last.restore).not.toHaveBeenCalled();

	await deliverSchemeUrl("korvale-editor://oauth#access_token=other&state=1");
	expect(last.send).toHaveBeenCalledTimes(1);
	expect(first.send).not.toHaveBeenCalled();
	expect(JSON.stringify(log.mock.calls)).not.toContain("secret");
	await vi.waitFor(() => expect(log).toHaveBeenCalledWith("OAuth callback server stopped."), 5000);
});

test("a sign-in lasts until its own answer comes, be it a refusal, whatever web pages ask for", async () => {
	vi.useFakeTimers({ toFake: ["setTimeout", "clearTimeout"] });
	onTestFinished(() => void vi.useRealTimers());
	const log = vi
		.spyOn(console, "log")
		.mockClear()
		.mockImplementation(() => {});
	const window = createWindow();
	window.send.mockImplementation(() => endSignIn("declined"));
	await startSignInListener(window, "1");
	const bring = (body: string) => call({ method: "POST", headers: { origin }, body });
	await call({});
	for (const foreign of ["#", "#error=access_denied", "#access_token=planted&state=0"]) {
		expect((await bring(foreign)).text).toContain("No window");
	}
	await deliverSchemeUrl("korvale-editor://oauth#access_token=planted");
	vi.advanceTimersByTime(4 * 60_000);
	expect(window.send).not.toHaveBeenCalled();
	expect((await bring("#error=access_denied&state=1")).text).toContain("declined");
	expect(log).not.toHaveBeenCalledWith("OAuth callback server stopped.");
	vi.advanceTimersByTime(2000);
	expect(log).toHaveBeenCalledWith("OAuth callback server stopped.");
});

test("no sign-in begins while somebody else stands at one of the two loopback addresses", async () => {
	const log = vi.spyOn(console, "error").mockImplementation(() => {});
	const stranger = createServer().listen(9542, "::1");
	await new Promise((resolve) => stranger.once("listening", resolve));
	await expect(startSignInListener(createWindow(), "1")).rejects.toThrow();
	expect(log).toHaveBeenCalledWith(expect.stringContaining("OAuth callback server error: "));
	await expect(fetch("http://127.0.0.1:9542/sketchfab/callback")).rejects.toThrow();
	await new Promise((resolve) => stranger.close(resolve));
});
