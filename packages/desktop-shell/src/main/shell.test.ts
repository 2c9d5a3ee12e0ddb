import { mkdirSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { afterAll, beforeAll, expect, test } from "vitest";
import { openShell, type TestShell, type TestWindow } from "../testing/open-shell.ts";
import type { Window } from "./windows/window.ts";

let shell: TestShell;
let page: TestWindow;

beforeAll(async () => {
	shell = await openShell();
	page = await shell.open();
});

afterAll(() => shell?.end());

test("a page reads a file and knows the application", async () => {
	const file = join(shell.folder, "50% #1?.txt");
	writeFileSync(file, "grüß dich");
	expect(await page.run(({ files }, path) => files.readText(path), file)).toBe("grüß dich");
	expect(await page.run((_, path) => fetch(path).then((response) => response.text()), file)).toBe("grüß dich");
	expect(await page.run(({ files }, path) => [files.existsSync(path), files.existsSync(`${path}x`)], file)).toEqual([true, false]);
	expect(await page.run(({ application }) => application.version)).toBe("1.2.3");
});

test("files dropped from the file manager tell where they lie", async () => {
	const file = join(shell.folder, "dropped.png");
	writeFileSync(file, "");
	await page.run(({ system }) => {
		document.body.style.height = "300px";
		addEventListener("drop", ({ dataTransfer }) => Object.assign(globalThis, { dropped: system.droppedPaths(dataTransfer!.files) }));
	});
	const data = { items: [], files: [file, shell.folder], dragOperationsMask: 1 };
	for (const type of ["dragEnter", "dragOver", "drop"]) {
		await (page.window as Window).command("Input.dispatchDragEvent", { type, x: 50, y: 50, data });
	}
	expect(await page.run(() => (globalThis as unknown as { dropped: Promise<string[]> }).dropped)).toEqual([file, shell.folder]);
});

test("two windows share one local storage, and messages wait for their listener", async () => {
	const other = await shell.open();
	await page.run(() => localStorage.setItem("theme", "light"));
	shell.shell.broadcast("theme-changed", "light", new Uint8Array([1, 2]));
	const heard = await other.run(async ({ messages }) => {
		const args = await new Promise<unknown[]>((resolve) => messages.on("theme-changed", (...args: unknown[]) => resolve(args)));
		return [args[0], (args[1] as Uint8Array).length];
	});
	expect(heard).toEqual(["light", 2]);
	// The browser tells its other windows a moment later.
	await expect.poll(() => other.run(() => localStorage.getItem("theme"))).toBe("light");
	await other.window.close();
});

test("a game finds what its markup names in its own site, also while another window runs one", async () => {
	const other = await shell.open();
	const games = { first: page, second: other };
	for (const [name, game] of Object.entries(games)) {
		mkdirSync(join(shell.folder, name));
		writeFileSync(join(shell.folder, name, "name.txt"), name);
		await game.run(({ currentWindow }, site) => void currentWindow.showSite(site), join(shell.folder, name));
	}
	for (const [name, game] of Object.entries(games)) {
		await game.window.focus();
		await expect.poll(() => game.run(() => fetch("/name.txt").then((response) => response.text()))).toBe(name);
	}
	await other.window.close();
});

test("the application answers requests of its own, knows who asks, and hears of reloads", async () => {
	shell.shell.handle("double", (sender: { id: number }, value: number) => [sender.id, value * 2]);
	shell.shell.handle("fails", () => {
		throw Object.assign(new Error("No such project."), { code: "ENOENT" });
	});
	const { id } = page.window;
	expect(await page.run(({ messages }) => Promise.all([messages.request("double", 2), messages.requestSync("double", 4)]))).toEqual([
		[id, 4],
		[id, 8],
	]);
	await expect(page.run(({ messages }) => messages.request("fails"))).rejects.toThrow("No such project.");
	await expect(page.run(({ messages }) => messages.request("unknown"))).rejects.toThrow('Nobody answers "unknown".');
	const loaded = page.window.once("loaded");
	await page.window.reload();
	await loaded;
	page.window.send("again", 1);
	expect(await page.run(({ messages }) => new Promise((resolve) => messages.on("again", resolve as () => void)))).toBe(1);
});

test("a window whose page has crashed closes without a question, and asks again once it was reloaded", async () => {
	const other = await shell.open();
	let asked = 0;
	other.window.onCloseRequest(async () => {
		asked++;
		return false;
	});
	const crash = async () => {
		const crashed = other.window.once("crashed");
		void (other.window as Window).command("Page.crash");
		await crashed;
	};
	await crash();
	const loaded = other.window.once("loaded");
	await other.window.reload();
	await loaded;
	expect([await other.window.close(), asked]).toEqual([false, 1]);
	await crash();
	expect([await other.window.close(), asked]).toEqual([true, 1]);
});

test("a second copy beside this one takes another debugging port", async () => {
	const other = await openShell({ debuggingPort: shell.shell.debuggingPort });
	const ports = [shell.shell.debuggingPort, other.shell.debuggingPort];
	expect(new Set(ports).size).toBe(2);
	for (const port of ports) {
		expect((await fetch(`http://127.0.0.1:${port}/json/version`)).status).toBe(200);
	}
	await other.end();
});
