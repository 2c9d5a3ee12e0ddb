/*
 * Starts the shell, or just the choice of its folders, on temporary folders and checks which files
 * survive, move or get refused. Two of the tests run a real browser from end to end; the others
 * call prepareProfile directly. What the machine would decide is replaced by environment variables
 * and by two mocks, one for the disk's type and one for the kind of browser. These are shared by
 * all tests here, so a test that changes them has to put them back when it finishes.
 */
import { chmodSync, mkdtempSync, readFileSync, rmSync, statfsSync, writeFileSync } from "node:fs";
import { createServer } from "node:http";
import type { AddressInfo } from "node:net";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { chromium } from "playwright-core";
import { expect, onTestFinished, test, vi } from "vitest";
import { openShell } from "../testing/open-shell.ts";
import { findBrowser, isSnap } from "./browser/find-browser.ts";
import { prepareProfile } from "./profile.ts";
import { StorageBackup } from "./storage-backup.ts";

// A spy around the real function: the disk's type can be faked in one test, while all else in
// node:fs keeps working on real files.
vi.mock(import("node:fs"), async (getOriginal) => {
	const original = await getOriginal();
	return { ...original, statfsSync: vi.fn(original.statfsSync) as unknown as typeof original.statfsSync };
});

// False unless a test says otherwise, so the folders don't depend on how the browser of this
// machine was installed.
vi.mock(import("./browser/find-browser.ts"), async (getOriginal) => ({ ...(await getOriginal()), isSnap: vi.fn(() => false) }));

/**
 * Answers every request itself, and claims pages that were open before it became active.
 */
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
	// Browsers allow service workers on plain HTTP for names under "localhost", so the rule leads
	// such a name to the server's random port.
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
	// The server would answer "game" here. "offline" proves that the worker is in control before
	// the shell gets the folder.
	await game.reload();
	expect(await game.textContent("body")).toBe("offline");
	// Has to end first: two browsers can't use one profile folder at the same time.
	await browser.close();

	const shell = await openShell({ profileFolder });
	onTestFinished(() => shell.end());
	const page = await shell.open();
	expect(await page.run(async () => (await caches.match("/save"))?.text())).toBe("level 7");
}, 40_000);

/** A home folder on the disk of another computer. Returns its settings, and the local folder. */
function openNetworkHome(name: string) {
	const home = mkdtempSync(join(tmpdir(), "network-home-"));
	vi.stubEnv("XDG_CONFIG_HOME", home);
	// Set, it would take precedence over the choice of folders that is tested here.
	vi.stubEnv("KORVALE_PROFILE", undefined);
	// The first entry of networkDisks. Each folder seems to be on the network until the reset
	// below.
	vi.mocked(statfsSync).mockReturnValue({ type: 0x6969 } as ReturnType<typeof statfsSync>);
	// The same path that chooseFolders builds. If they differ, the cleaning up misses the folder.
	const local = `/var/tmp/${name}-${process.getuid?.()}`;
	onTestFinished(() => {
		vi.unstubAllEnvs();
		vi.mocked(statfsSync).mockReset();
		for (const folder of [home, local]) {
			rmSync(folder, { recursive: true, force: true, maxRetries: 20 });
		}
	});
	return { settings: join(home, name), local };
}

test("with a home folder on the network, the browser's files are local, and settings come along from another computer", async () => {
	const name = `network-test-${process.pid}`;
	const { settings, local } = openNetworkHome(name);
	const options = { name, profileFolder: undefined, localKeys: ["lock"] };
	const first = await openShell(options);
	expect(first.shell.profileFolder).toBe(local);
	const page = await first.open();
	await page.run(() => {
		localStorage.setItem("theme", "dark");
		localStorage.setItem("lock", "1");
	});
	await first.end();
	const file = join(settings, "storage.json");
	const stored = JSON.parse(readFileSync(file, "utf8"));
	expect([stored.theme, stored.lock]).toEqual(["dark", undefined]);
	// As if another computer had saved since. The second start has to take "light" from the file,
	// but keep its own lock "1" instead of "2".
	writeFileSync(file, JSON.stringify({ ...stored, theme: "light", lock: "2" }));
	const second = await openShell(options);
	onTestFinished(() => second.end());
	const next = await second.open();
	expect(await next.run(() => [localStorage.getItem("theme"), localStorage.getItem("lock")])).toEqual(["light", "1"]);
}, 40_000);

test("without a place for the settings, the start tells how to name one", () => {
	const name = `refused-test-${process.pid}`;
	const { local } = openNetworkHome(name);
	expect(prepareProfile(name).profileFolder).toBe(local);
	// The folder exists now, so preparing it again leaves this mode as it is, and the check for a
	// private folder refuses it.
	chmodSync(local, 0o777);
	expect(() => prepareProfile(name)).toThrow("Name a folder that you can change in KORVALE_PROFILE.");
	// A given folder skips the choice. Nothing can be created below a device, not even by root.
	expect(() => prepareProfile(name, "/dev/null/profile")).toThrow("Name a folder that you can change in KORVALE_PROFILE.");
});

test.runIf(process.platform === "linux")("settings come along to another browser, and once only", async () => {
	const home = mkdtempSync(join(tmpdir(), "home-"));
	vi.stubEnv("HOME", home);
	vi.stubEnv("XDG_CONFIG_HOME", undefined);
	vi.stubEnv("KORVALE_PROFILE", undefined);
	onTestFinished(() => {
		vi.unstubAllEnvs();
		rmSync(home, { recursive: true });
	});
	const open = (isInSnap: boolean) => {
		// Used up by the one call in prepareProfile, so each opening names its own kind of
		// browser.
		vi.mocked(isSnap).mockReturnValueOnce(isInSnap);
		return new StorageBackup(prepareProfile("editor").settingsFolder);
	};
	const inSnap = open(true);
	expect(inSnap.isEmpty).toBe(true);
	inSnap.change({ theme: "dark" });
	await inSnap.flush();
	const chrome = open(false);
	expect(chrome.toJson()).toBe('{"theme":"dark"}');
	chrome.change({ theme: "light" });
	await chrome.flush();
	// Both folders exist by now, so nothing is copied again, and each browser keeps its own theme.
	expect([open(true), open(false)].map((settings) => settings.toJson())).toEqual(['{"theme":"dark"}', '{"theme":"light"}']);
});
