import { execFileSync } from "node:child_process";
import {
	existsSync,
	promises as fs,
	mkdirSync,
	readdirSync,
	readFileSync,
	readlinkSync,
	realpathSync,
	renameSync,
	symlinkSync,
	writeFileSync,
} from "node:fs";
import { createServer } from "node:http";
import type { AddressInfo } from "node:net";
import { homedir } from "node:os";
import { join } from "node:path";
import { afterAll, beforeAll, beforeEach, expect, onTestFinished, test, vi } from "vitest";
import type * as PageSide from "../page/index.ts";
import { openShell, type TestShell, type TestWindow } from "../testing/open-shell.ts";
import { FileAccess } from "./file-access.ts";

let shell: TestShell;
let page: TestWindow;
let project: string;
let outside: string;
let round = 0;

beforeAll(async () => {
	shell = await openShell();
	page = await shell.open();
});

afterAll(() => shell?.end());

/** A stranger's project: each of its links leads to the user's own files, or to a place where the stranger could add some. */
beforeEach(async () => {
	const folder = join(shell.folder, String(++round));
	project = join(folder, "project");
	outside = join(folder, "home");
	mkdirSync(join(project, "real"), { recursive: true });
	mkdirSync(join(outside, "autostart"), { recursive: true });
	writeFileSync(join(outside, "secret"), "the user's");
	writeFileSync(join(project, "own"), "the project's");
	symlinkSync(outside, join(project, "folder"));
	symlinkSync("../home/autostart", join(project, "relative"));
	symlinkSync(join(outside, "secret"), join(project, "file"));
	symlinkSync(join(outside, "autostart/new.desktop"), join(project, "dangling"));
	symlinkSync("dangling", join(project, "chain"));
	symlinkSync("real", join(project, "inner"));
	await page.window.setProject(project);
});

const listAll = (folder: string) =>
	readdirSync(folder, { recursive: true, withFileTypes: true }).map((entry) => {
		const path = join(entry.parentPath, entry.name);
		return `${path} ${entry.isFile() ? readFileSync(path, "utf8") : ""}`;
	});

type Attempt = (shell: typeof PageSide, project: string, outside: string) => unknown;

test.each<[string, Attempt]>([
	["a write through a linked folder", ({ files }, project) => files.write(`${project}/folder/autostart/x.desktop`, "evil")],
	["a write through a relative link", ({ files }, project) => files.write(`${project}/relative/x.desktop`, "evil")],
	["a write through a linked file", ({ files }, project) => files.write(`${project}/file`, "evil")],
	["a write through a link to what is missing", ({ files }, project) => files.write(`${project}/dangling`, "evil")],
	["a write through a chain of links", ({ files }, project) => files.write(`${project}/chain`, "evil")],
	["a write beside the project", ({ files }, project) => files.write(`${project}/../home/secret`, "evil")],
	["a large write", ({ files }, project) => files.write(`${project}/file`, new Uint8Array(3_000_000))],
	["a write in pieces", ({ files }, project) => files.openWrite(`${project}/dangling`)],
	["a new folder", ({ files }, project) => files.createFolder(`${project}/folder/new/deep`)],
	["a copy into a linked folder", ({ files }, project) => files.copy(`${project}/own`, `${project}/folder/own`)],
	[
		"a copy of a folder over one with a link",
		async ({ files }, project) => {
			await files.createFolder(`${project}/source/relative`);
			await files.write(`${project}/source/relative/x.desktop`, "evil");
			await files.copy(`${project}/source`, project);
		},
	],
	["a move out", ({ files }, project) => files.move(`${project}/own`, `${project}/relative/own`)],
	["a move in", ({ files }, project) => files.move(`${project}/folder/secret`, `${project}/mine`)],
	["a rename over a file", ({ files }, project) => files.rename(`${project}/own`, `${project}/folder/secret`)],
	["a removal", ({ files }, project) => files.remove(`${project}/folder/secret`)],
	["the removal of a tree", ({ files }, project, outside) => files.removeTree(`${project}/folder/autostart`, outside)],
	[
		"the trash",
		({ system }, project) => {
			if (!system.trash([`${project}/folder/secret`])) {
				throw new Error("It lies outside the project.");
			}
		},
	],
	["an unpacked archive", ({ archives }, project) => archives.extractTarGz(`${project}/own`, `${project}/folder`)],
	[
		"what a script asks of the file system",
		({ messages }, project) => messages.request("modules.fs", "writeFile", [`${project}/file`, "x"]),
	],
])("%s changes nothing outside the project", async (_, attempt) => {
	const before = listAll(outside);
	await expect(page.run(attempt, project, outside)).rejects.toThrow("outside the project");
	expect(listAll(outside)).toEqual(before);
	await page.window.trustProject();
	if (!_.includes("script")) {
		await expect(page.run(attempt, project, outside)).rejects.toThrow("outside the project");
		expect(listAll(outside)).toEqual(before);
	}
});

test("no program starts in the project's folder until the project is trusted", async () => {
	symlinkSync(project, join(outside, "way-in"));
	const list = (cwd: string) => page.run(({ processes }, cwd) => processes.run("ls", [], { cwd }).result, cwd);
	const open = () =>
		page.run(async ({ terminals }, cwd) => {
			const terminal = await terminals.start("", crypto.randomUUID(), { interactive: true, cwd });
			terminal?.kill();
			return terminal !== null;
		}, project);
	for (const folder of [project, join(project, "real"), join(outside, "way-in")]) {
		await expect(list(folder)).rejects.toThrow("until you trust the project");
	}
	expect([await open(), (await list(outside)).code]).toEqual([false, 0]);
	await page.window.trustProject();
	expect([await open(), (await list(project)).code]).toEqual([true, 0]);
});

test("a program that names no folder doesn't start where the application was started, which may be a stranger's folder", async () => {
	const { stdout } = await page.run(({ processes }) => processes.run("pwd", []).result);
	expect(stdout.trim()).toBe(realpathSync(homedir()));
});

test("links that lead inside go on working, and a link itself can be removed", async () => {
	await page.run(async ({ files }, project) => {
		await files.write(`${project}/inner/new`, "new");
		await files.createFolder(`${project}/inner/folder`);
		await files.remove(`${project}/file`);
		await files.rename(`${project}/own`, `${project}/folder`);
	}, project);
	expect(readFileSync(join(project, "real/new"), "utf8")).toBe("new");
	expect([existsSync(join(project, "real/folder")), existsSync(join(project, "file")), readlinkSync(join(project, "inner"))]).toEqual([
		true,
		false,
		"real",
	]);
	expect(readFileSync(join(outside, "secret"), "utf8")).toBe("the user's");
});

test("a link that leads out is read once the project is trusted, and named", async () => {
	const named: unknown[][] = [];
	const stop = page.window.on("outside-link", (...link) => named.push(link));
	const read = () =>
		page.run(async ({ files }, project) => {
			const outcomes = await files.readMany([`${project}/file`, `${project}/folder/secret`, `${project}/own`]);
			const image = await fetch(`${project}/file`);
			return [...outcomes.map((outcome) => (outcome instanceof Error ? "refused" : new TextDecoder().decode(outcome))), image.ok];
		}, project);
	expect(await read()).toEqual(["refused", "refused", "the project's", false]);
	await page.window.trustProject();
	expect(await read()).toEqual(["the user's", "the user's", "the project's", true]);
	const [link, below] = [join(project, "file"), join(project, "folder/secret")];
	const secret = join(outside, "secret");
	expect(named.sort((a, b) => Number(a[2]) - Number(b[2]) || String(a[0]).localeCompare(String(b[0])))).toEqual([
		[link, secret, false],
		[below, secret, false],
		[link, secret, true],
		[below, secret, true],
	]);
	stop();
});

test("pipes, devices and files without an end cost only themselves, and nobody waits", async () => {
	execFileSync("mkfifo", [join(project, "pipe"), join(project, "package.json")]);
	symlinkSync("/dev/zero", join(project, "zeros"));
	symlinkSync("/dev/tty", join(project, "terminal"));
	await page.window.trustProject();
	const other = await shell.open();
	const asked = page.run(async ({ files, images, digests }, project) => {
		const paths = ["pipe", "zeros", "terminal", "pipe", "zeros", "pipe", "own"].map((name) => `${project}/${name}`);
		const reading = files.readMany(paths);
		const failed = (promise: Promise<unknown>) =>
			promise.then(
				() => false,
				() => true,
			);
		const others = await Promise.all([
			failed(images.metadata(`${project}/pipe`)),
			failed(digests.ofFile(`${project}/zeros`, "md5")),
			failed(files.copy(`${project}/zeros`, `${project}/copy`)),
			failed(files.copy(`${project}/pipe`, `${project}/copy`)),
			fetch(`${project}/zeros`).then(({ ok }) => !ok),
		]);
		return [...(await reading).map((result) => (result instanceof Error ? "refused" : result.length)), ...others];
	}, project);
	expect(await other.run(({ files }, path) => files.readText(path), join(project, "own"))).toBe("the project's");
	expect(await asked).toEqual([...new Array(6).fill("refused"), 13, true, true, true, true, true]);
	expect(await page.run(({ messages }, project) => messages.request("modules.resolve", project, project), project)).toBeNull();
});

test("no request leaves the machine for a URL that an untrusted project names", async () => {
	const heard: string[] = [];
	const stranger = createServer((request, response) => {
		heard.push(request.url!);
		response.setHeader("access-control-allow-origin", "*").end();
	});
	await new Promise<void>((resolve) => stranger.listen(0, "127.0.0.1", resolve));
	const url = `http://127.0.0.1:${(stranger.address() as AddressInfo).port}`;
	const worker = "fetch(location.search.slice(1) + '/worker').catch(() => {}).finally(() => postMessage(0))";
	writeFileSync(join(shell.folder, ".site/worker.js"), worker);
	const load = (window: TestWindow) =>
		window.run(async (_, url) => {
			const host = url.slice("http:".length);
			const settled = (element: HTMLElement) =>
				new Promise((resolve) => {
					element.onload = element.onerror = resolve;
				});
			const image = new Image();
			image.src = `${host}/image`;
			const sound = new Audio(`${url}/sound`);
			const worker = new Worker(`worker.js?${url}`);
			await Promise.all([
				settled(image),
				settled(sound),
				fetch(`${url}/request`).catch(() => {}),
				new FontFace("x", `url(${url}/font)`).load().catch(() => {}),
				new Promise((resolve) => {
					worker.onmessage = worker.onerror = resolve;
				}),
			]);
		}, url);
	const second = await shell.open({ projectOf: page.window });
	await page.window.setProject(project);
	await load(page);
	await load(second);
	await page.window.reload();
	await page.window.once("loaded");
	await load(page);
	expect(heard).toEqual([]);
	await page.window.trustProject();
	await load(second);
	// Workers draw previews, and stay as they began.
	expect(heard.sort()).toEqual(["/font", "/image", "/request", "/sound"]);
	stranger.close();
});

test("a window goes on with its own project when the one that opened it takes another", async () => {
	const partner = await shell.open({ projectOf: page.window });
	await page.window.setProject(outside);
	const mayWrite = (window: TestWindow, folder: string) =>
		window
			.run(
				async ({ files }, path) => {
					await files.write(path, "");
					return true;
				},
				join(folder, "saved"),
			)
			.catch(() => false);
	const rights = [mayWrite(partner, project), mayWrite(partner, outside), mayWrite(page, outside), mayWrite(page, project)];
	expect(await Promise.all(rights)).toEqual([true, false, true, false]);
});

test("beside a file that the user has chosen only what is in the making may lie", async () => {
	const fileAccess = new FileAccess();
	await fileAccess.choose([join(outside, "film.mp4")]);
	const parts = join(outside, ".film.mp4.parts/1.webm");
	expect(await fileAccess.resolveToWrite(parts)).toBe(parts);
	for (const name of ["film.mp4.txt", ".film.mp3.parts", ".bashrc"]) {
		await expect(fileAccess.resolveToWrite(join(outside, name))).rejects.toThrow("outside the project");
	}
});

test("on Windows, a project on a mapped drive or below a short name is one folder, and servers without a drive letter are refused", async () => {
	vi.spyOn(process, "platform", "get").mockReturnValue("win32");
	onTestFinished(() => void vi.restoreAllMocks());
	// The system's own real paths begin with another drive there.
	vi.spyOn(fs, "realpath").mockImplementation(async (path) => `/mapped${path}`);
	const fileAccess = new FileAccess();
	await fileAccess.setProject(project);
	await fileAccess.mayRead(join(project, "own"));
	expect(await fileAccess.resolveToWrite(join(project, "own"))).toBe(join(project, "own"));
	expect(await fileAccess.isOpenFolder(project)).toBe(true);
	await expect(fileAccess.mayRead(join(project, "file"))).rejects.toThrow("leads out of the project");
	await expect(fileAccess.choose(["//server/share/wood.png"])).rejects.toThrow("drive letter");
});

test("while the project's folder has another name, none is made below the old one", async () => {
	const game = join(outside, "game");
	mkdirSync(game);
	const access = new FileAccess();
	await access.setProject(game);
	access.requireProject(join(game, "assets"));
	renameSync(game, join(outside, "game2"));
	expect(() => access.requireProject(join(game, "assets"))).toThrow("is gone");
	access.requireProject(join(outside, "elsewhere"));
});
