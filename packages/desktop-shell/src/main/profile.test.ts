import { mkdtempSync, rmSync } from "node:fs";
import { createServer } from "node:http";
import type { AddressInfo } from "node:net";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { chromium } from "playwright-core";
import { expect, onTestFinished, test } from "vitest";
import { openShell } from "../testing/open-shell.ts";
import { findBrowser } from "./browser/find-browser.ts";

const worker = 'onfetch = (event) => event.respondWith(new Response("offline")); onactivate = () => clients.claim();';

test("a game's service worker from an earlier version is gone, and what the game keeps in caches is still there", async () => {
	const profileFolder = mkdtempSync(join(tmpdir(), "shell-profile-"));
	const server = createServer(({ url }, response) => {
		response.setHeader("content-type", url === "/worker.js" ? "text/javascript" : "text/html");
		response.end(url === "/worker.js" ? worker : "game");
	});
	onTestFinished(() => {
		server.close();
		rmSync(profileFolder, { recursive: true, force: true, maxRetries: 20 });
	});
	await new Promise<void>((resolve) => server.listen(0, "127.0.0.1", resolve));
	const { port } = server.address() as AddressInfo;
	const browser = await chromium.launchPersistentContext(profileFolder, {
		executablePath: findBrowser(),
		args: [`--host-resolver-rules=MAP shell-test.localhost:80 127.0.0.1:${port}`],
	});
	const game = await browser.newPage();
	await game.goto("http://shell-test.localhost/");
	await game.evaluate(async () => {
		await (await caches.open("saves")).put("/save", new Response("level 7"));
		await navigator.serviceWorker.register("/worker.js");
		await navigator.serviceWorker.ready;
	});
	await game.reload();
	expect(await game.textContent("body")).toBe("offline");
	await browser.close();

	const shell = await openShell({ profileFolder });
	onTestFinished(() => shell.end());
	const page = await shell.open();
	expect(await page.run(async () => (await caches.match("/save"))?.text())).toBe("level 7");
}, 40_000);
