import { execFileSync } from "node:child_process";
import {
	chmodSync,
	existsSync,
	promises as fs,
	mkdirSync,
	mkdtempSync,
	readdirSync,
	readFileSync,
	realpathSync,
	rmSync,
	statSync,
	symlinkSync,
	writeFileSync,
} from "node:fs";
import { tmpdir } from "node:os";
import { dirname, join } from "node:path";
import { afterAll, beforeAll, expect, onTestFinished, test, vi } from "vitest";
import { createFiles, fileAccess } from "../../node.ts";
import { openShell, type TestShell, type TestWindow } from "../../testing/open-shell.ts";
import { changeText } from "./write-file.ts";

let shell: TestShell;
let page: TestWindow;
let root: string;

beforeAll(async () => {
	shell = await openShell();
	page = await shell.open();
	await page.window.trustProject();
	root = shell.folder;
});

afterAll(() => shell?.end());

test("small and large files travel whole, in both directions", async () => {
	const sizes = await page.run(async ({ files }, root) => {
		const sizes: number[] = [];
		for (const size of [0, 10, 5_000_000]) {
			const path = `${root}/bytes-${size}`;
			await files.write(
				path,
				Uint8Array.from({ length: size }, (_, index) => index),
			);
			const back = await files.read(path);
			sizes.push(back.length, back.at(-1) ?? -1);
		}
		return sizes;
	}, root);
	expect(sizes).toEqual([0, -1, 10, 9, 5_000_000, (5_000_000 - 1) % 256]);
	expect(readFileSync(join(root, "bytes-5000000")).length).toBe(5_000_000);
});

test("many files in one request: one that can't be read costs only itself", async () => {
	writeFileSync(join(root, "one.json"), '{"a":1}');
	const found = await page.run(async ({ files }, root) => {
		const results = await files.readMany([`${root}/one.json`, `${root}/missing`, `${root}/one.json`]);
		return results.map((result) => (result instanceof Error ? result.message : result.length));
	}, root);
	expect(found).toEqual([7, expect.stringContaining("missing"), 7]);
});

test("on Windows, too, pages hear of real paths with slashes", async () => {
	writeFileSync(join(root, "on\\disk"), "");
	vi.stubGlobal("process", Object.create(process, { platform: { value: "win32" } }));
	onTestFinished(() => void vi.unstubAllGlobals());
	expect(await createFiles().realPath(join(root, "on\\disk"))).toBe(`${realpathSync(root)}/on/disk`);
});

test("devices and pipes cost only themselves, and nobody waits for them", async () => {
	execFileSync("mkfifo", [join(root, "pipe")]);
	symlinkSync("/dev/zero", join(root, "endless"));
	const found = await page.run(async ({ files }, root) => {
		const paths = [`${root}/pipe`, `${root}/endless`, `${root}/one.json`];
		const alone = await Promise.allSettled([files.read(paths[0]!), files.readText(paths[1]!)]);
		const together = await files.readMany(paths);
		return [...alone.map(({ status }) => status), ...together.map((result) => (result instanceof Error ? result.message : result.length))];
	}, root);
	const refusal = expect.stringContaining("is not a regular file");
	expect(found).toEqual(["rejected", "rejected", refusal, refusal, 7]);
});

test("a folder's files are listed with their sizes, links only where they are asked for", async () => {
	const folder = join(root, "tree");
	mkdirSync(join(folder, "a/b"), { recursive: true });
	mkdirSync(join(folder, ".hidden"));
	for (const name of ["top", "a/b/deep", ".hidden/file"]) {
		writeFileSync(join(folder, name), name);
	}
	for (const name of ["followed", "ignored", "a/ignored"]) {
		symlinkSync(join(folder, "a/b"), join(folder, name));
	}
	const found = await page.run(async ({ files }, folder) => [...(await files.listTree(folder, ["followed"]))], folder);
	expect(found.map(([name, { size }]) => [name, size]).sort()).toEqual([
		["a/b/deep", 8],
		["followed/deep", 8],
		["top", 3],
	]);
	expect(found.find(([name]) => name === "top")![1].modified).toBe(statSync(join(folder, "top")).mtimeMs);
});

test("of folders with some endings, only the files directly in them are listed", async () => {
	const folder = join(root, "shallow");
	for (const name of ["a/Large.Scene/config.json", "a/Large.Scene/meshes/box.json", "a/parts/box.json"]) {
		mkdirSync(dirname(join(folder, name)), { recursive: true });
		writeFileSync(join(folder, name), "");
	}
	const found = await page.run(async ({ files }, folder) => [...(await files.listTree(folder, [], undefined, [".scene"])).keys()], folder);
	expect(found.sort()).toEqual(["a/Large.Scene/config.json", "a/parts/box.json"]);
});

test("a folder that can't be opened, such as one with a name in Latin-1, is left out or refused, and costs nothing else", async () => {
	const folder = join(root, "unpacked");
	mkdirSync(join(folder, "wood"), { recursive: true });
	writeFileSync(join(folder, "wood/oak.png"), "oak");
	mkdirSync(Buffer.from(`${folder}/Holzt\xfcr`, "latin1"));
	const { names, unreadable } = await page.run(async ({ files }, folder) => {
		const unreadable: string[] = [];
		return { names: [...(await files.listTree(folder, [], (name) => unreadable.push(name))).keys()], unreadable };
	}, folder);
	expect({ names, unreadable }).toEqual({ names: ["wood/oak.png"], unreadable: ["Holzt\ufffdr"] });
	await expect(page.run(async ({ files }, folder) => void (await files.listTree(folder)), folder)).rejects.toThrow("can't be read");
});

test("an answer that can't be sent is a failure, and the others arrive", async () => {
	const found = await page.run(
		async ({ modules }, file) => {
			const { promises } = modules.require("fs") as typeof import("node:fs");
			const answers = await Promise.allSettled([promises.stat(file, { bigint: true }), promises.readFile(file, "utf8")]);
			return answers.map((answer) => (answer.status === "fulfilled" ? answer.value : "failed"));
		},
		join(root, "one.json"),
	);
	expect(found).toEqual(["failed", expect.any(String)]);
});

test("a write replaces a file whole, keeps its mode and leaves nothing beside it", async () => {
	const file = join(root, "keep", "script.sh");
	mkdirSync(join(root, "keep"));
	writeFileSync(file, "old", { mode: 0o755 });
	await page.run(({ files }, file) => files.write(file, "new"), file);
	await page.run(({ files }, file) => files.write(`${file}.secret`, "token", { mode: 0o600 }), file);
	expect([readFileSync(file, "utf8"), statSync(file).mode & 0o777, statSync(`${file}.secret`).mode & 0o777]).toEqual(["new", 0o755, 0o600]);
	await expect(page.run(({ files }, folder) => files.write(folder, "x"), join(root, "keep"))).rejects.toThrow("is a folder");
	await expect(page.run(({ files }, file) => files.write(file, "x"), join(root, "gone/one.txt"))).rejects.toThrow("gone/one.txt'");
	const [all, first] = await page.run(({ files }, folder) => Promise.all([files.list(folder), files.list(folder, 1)]), join(root, "keep"));
	expect(all).toHaveLength(2);
	expect(first).toEqual(all.slice(0, 1));
});

test("a text that others write while it is being changed is changed anew, not replaced", async () => {
	const file = join(root, "contested.json");
	writeFileSync(file, "old wood.png");
	let count = 0;
	const changed = await changeText(file, (text) => {
		if (count++ === 0) {
			writeFileSync(file, "new wood.png");
		}
		return text.replace("wood", "oak");
	});
	expect(changed).toMatchObject({ before: "new wood.png", after: "new oak.png", info: { size: 11 } });
	expect(readFileSync(file, "utf8")).toBe("new oak.png");
	expect(readdirSync(root).filter((name) => name.startsWith(".contested"))).toEqual([]);
	expect(await changeText(file, (text) => text.replace("wood", "oak"))).toBeNull();
});

test("moving never overwrites, copying does", async () => {
	writeFileSync(join(root, "from"), "from");
	writeFileSync(join(root, "to"), "to");
	await expect(page.run(({ files }, root) => files.move(`${root}/from`, `${root}/to`), root)).rejects.toThrow("already exists");
	await page.run(({ files }, root) => files.copy(`${root}/from`, `${root}/to`), root);
	expect(readFileSync(join(root, "to"), "utf8")).toBe("from");
});

test("a link to a neighbour leads to the neighbour's copy", async () => {
	mkdirSync(join(root, "linked"));
	writeFileSync(join(root, "linked/new"), "");
	symlinkSync("new", join(root, "linked/latest"));
	await page.run(({ files }, root) => files.copy(`${root}/linked`, `${root}/linked copy`), root);
	expect(realpathSync(join(root, "linked copy/latest"))).toBe(join(realpathSync(root), "linked copy/new"));
});

test("a link that leads out of what is copied leads to the same file from elsewhere", async () => {
	mkdirSync(join(root, "sets/wood"), { recursive: true });
	mkdirSync(join(root, "far/away"), { recursive: true });
	writeFileSync(join(root, "sets/shared"), "");
	symlinkSync("../shared", join(root, "sets/wood/picture"));
	await page.run(async ({ files }, root) => {
		await files.copy(`${root}/sets/wood`, `${root}/far/away/wood`);
		await files.copy(`${root}/sets/wood/picture`, `${root}/far/picture`);
	}, root);
	const copies = ["far/away/wood/picture", "far/picture"].map((name) => realpathSync(join(root, name)));
	expect(copies).toEqual(Array(2).fill(join(realpathSync(root), "sets/shared")));
});

test("folders and files that nobody may change can be changed in their copies", async () => {
	const [from, to] = [join(root, "closed"), join(root, "opened")];
	mkdirSync(join(from, "deep"), { recursive: true });
	writeFileSync(join(from, "wood.material"), "{}", { mode: 0o444 });
	for (const folder of [join(from, "deep"), from]) {
		chmodSync(folder, 0o555);
	}
	await page.run(({ files }, from, to) => files.copy(from, to), from, to);
	await page.run(({ files }, from, to) => files.copy(from, to), join(from, "wood.material"), join(to, "copy.material"));
	const modes = ["", "deep", "wood.material", "copy.material"].map((name) => statSync(join(to, name)).mode & 0o777);
	expect(modes).toEqual([0o755, 0o755, 0o644, 0o644]);
	chmodSync(from, 0o755);
	chmodSync(join(from, "deep"), 0o755);
});

test("a folder with a read-only file is copied onto a disk that knows no rights, but never into itself", async () => {
	mkdirSync(join(root, "dvd"));
	writeFileSync(join(root, "dvd/wood.png"), "oak", { mode: 0o444 });
	vi.spyOn(fs, "chmod").mockRejectedValue(Object.assign(new Error("EPERM: operation not permitted"), { code: "EPERM" }));
	onTestFinished(() => void vi.restoreAllMocks());
	await page.run(({ files }, root) => files.copy(`${root}/dvd`, `${root}/drive`), root);
	expect(readFileSync(join(root, "drive/wood.png"), "utf8")).toBe("oak");
	symlinkSync("dvd", join(root, "disc"));
	for (const name of ["dvd", "disc"]) {
		const copying = page.run(({ files }, root, name) => files.copy(`${root}/dvd`, `${root}/${name}/again`), root, name);
		await expect(copying).rejects.toThrow("into itself");
	}
});

const otherDisk = "/dev/shm";
const hasOtherDisk = existsSync(otherDisk) && statSync(otherDisk).dev !== statSync(tmpdir()).dev;

test.runIf(hasOtherDisk)("a folder arrives on another disk whole or not at all", async () => {
	const target = mkdtempSync(join(otherDisk, "move-"));
	onTestFinished(() => rmSync(target, { recursive: true }));
	const from = join(root, "travels");
	mkdirSync(from);
	writeFileSync(join(from, "a"), "mine");
	execFileSync("mkfifo", [join(from, "b")]); // can't be copied
	await fileAccess.choose([root, target]);
	const { move } = createFiles();
	await expect(move(from, join(target, "travels"))).rejects.toThrow();
	expect(readdirSync(target)).toEqual([]);
	expect(readdirSync(from)).toEqual(["a", "b"]);

	rmSync(join(from, "b"));
	await move(from, join(target, "travels"));
	expect(existsSync(from)).toBe(false);
	expect(readFileSync(join(target, "travels/a"), "utf8")).toBe("mine");
});

test("a tree is removed only strictly below its root, and links are not followed", async () => {
	const project = join(root, "project");
	const outside = join(root, "outside");
	mkdirSync(join(project, "old", "deep"), { recursive: true });
	mkdirSync(outside);
	writeFileSync(join(outside, "keep"), "");
	symlinkSync(outside, join(project, "old", "link"));
	symlinkSync(outside, join(project, "escape"));
	for (const path of ["", project, outside, `${project}/../outside`, `${project}/escape/keep`]) {
		await expect(page.run(({ files }, path, project) => files.removeTree(path, project), path, project)).rejects.toThrow("not removed");
	}
	await page.run(({ files }, project) => files.removeTree(`${project}/old`, project), project);
	await page.run(({ files }, project) => files.removeTree(`${project}/escape`, project), project);
	expect([existsSync(join(project, "old")), existsSync(join(project, "escape")), existsSync(join(outside, "keep"))]).toEqual([
		false,
		false,
		true,
	]);
});

test("patterns skip hidden names and what they are told to ignore", async () => {
	for (const name of ["assets/b.scene/config.json", "assets/a.png", "assets/.hidden/c.png", "node_modules/p/d.png"]) {
		mkdirSync(join(root, "glob", name, ".."), { recursive: true });
		writeFileSync(join(root, "glob", name), "");
	}
	const find = (pattern: string, options: object) => page.run(({ files }, ...args) => files.glob(...args), pattern, options);
	const cwd = join(root, "glob");
	expect(await find("**/*.png", { cwd, ignore: ["**/node_modules/**"] })).toEqual(["assets/a.png"]);
	expect(await find("assets/**/*.scene", { cwd, absolute: true })).toEqual([`${cwd}/assets/b.scene`]);
	expect(await find(`${cwd}/assets/**/*`, { nodir: true })).toEqual([`${cwd}/assets/a.png`, `${cwd}/assets/b.scene/config.json`]);
});

test("a path is a URL for images, sounds and requests, whatever its name", async () => {
	const found = await page.run(async ({ images, files }, root) => {
		const bytes = await images.png(new Uint8Array([255, 0, 0, 255]), 1, 1, 4);
		const names = ["plain.png", "with blank.png", "50%.png", "a%20b.png", "#1.png", "what?.png", "a\\b.png"];
		const widths: number[] = [];
		for (const name of names) {
			await files.write(`${root}/${name}`, bytes);
			const image = new Image();
			image.src = `${root}/${name}`;
			await image.decode();
			image.setAttribute("src", `${root}/${name}?time=1`);
			await image.decode();
			widths.push(image.naturalWidth);
			const canvas = document.createElement("canvas").getContext("2d")!;
			canvas.drawImage(image, 0, 0);
			// Throws when the canvas may not be read back.
			widths.push(canvas.getImageData(0, 0, 1, 1).data[0]!);
		}
		const range = await fetch(`${root}/plain.png`, { headers: { range: "bytes=1-3" } });
		return { widths: [...new Set(widths)], range: [range.status, await range.text()], type: range.headers.get("content-type") };
	}, root);
	expect(found).toEqual({ widths: [1, 255], range: [206, "PNG"], type: "image/png" });
});
