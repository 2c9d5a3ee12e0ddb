/*
 * Tries provideKorvalePackages on real folders below one temporary folder. packArchives builds
 * tiny archives with their digests.json, which a test hands over as the application's own. The
 * first test then runs the real npm against a local registry and reads from its log what npm asked
 * for; the second opens one project in turn with an older and a newer build. Archives must be
 * packed one after another, since each goes through the same package.json.
 */
import { execFile } from "node:child_process";
import { createHash } from "node:crypto";
import { mkdir, mkdtemp, readdir, readFile, rename, rm, writeFile } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { promisify } from "node:util";
import { create } from "tar";
import { afterAll, beforeAll, expect, test, vi } from "vitest";
import { type Registry, startRegistry } from "../../../tests/support/registry.ts";
import { provideKorvalePackages } from "./korvale-packages.ts";

vi.mock("desktop-shell/page", () => import("../../../tests/support/file-shell.ts"));

let folder = "";
let registry: Registry;

/** Archives as the application carries them, here with nothing but the name of their build. */
async function packArchives(build: string): Promise<string> {
	const target = join(folder, build);
	await mkdir(target);
	const manifests = [
		{ name: "korvale", dependencies: { three: "*" } },
		{ name: "korvale-gui", peerDependencies: { korvale: "5.5.3" }, peerDependenciesMeta: { korvale: { optional: true } } },
		{ name: "korvale-editor-tools", peerDependencies: { korvale: "5.5.3" }, peerDependenciesMeta: { korvale: { optional: true } } },
		{ name: "korvale-editor-cli" },
		{ name: "@korvale/core", peerDependencies: { korvale: "5.5.3" }, peerDependenciesMeta: { korvale: { optional: true } } },
	];
	const digests: Record<string, object> = {};
	for (const manifest of manifests) {
		const packed = join(target, "packed.tgz");
		await writeFile(join(folder, "package.json"), JSON.stringify({ ...manifest, version: "5.5.3", description: build }));
		await create({ cwd: folder, file: packed, gzip: true, prefix: "package" }, ["package.json"]);
		const sha256 = createHash("sha256")
			.update(await readFile(packed))
			.digest("hex");
		const file = `${manifest.name.replace("@korvale/", "alias-korvale-")}-5.5.3-${build}-${sha256.slice(0, 8)}.tgz`;
		await rename(packed, join(target, file));
		digests[manifest.name] = { version: "5.5.3", file, sha256 };
	}
	await writeFile(join(target, "digests.json"), JSON.stringify(digests));
	return target;
}

beforeAll(async () => {
	folder = await mkdtemp(join(tmpdir(), "korvale-packages-"));
	registry = await startRegistry();
});
afterAll(async () => {
	registry.close();
	await rm(folder, { recursive: true, force: true });
});

test("projects always get the korvale packages from the application, and never from a registry", async () => {
	// "0a" isn't a number, so getBuild returns 0 and findNewer never prefers what already lies in
	// the project.
	const archives = await packArchives("0a");
	const project = join(folder, "game");
	const plugin = join(folder, "plugin");
	await mkdir(join(project, "korvale-packages"), { recursive: true });
	await writeFile(join(project, "korvale-packages/korvale-5.0.0.tgz"), "of an older editor");
	// Fits only the archive of "korvale" itself: the other names go on with a word or begin with
	// "alias-". Wrong content under the right name has to be noticed by its digest and
	// overwritten.
	const [damaged = ""] = (await readdir(archives)).filter((name) => name.startsWith("korvale-5"));
	await writeFile(join(project, "korvale-packages", damaged), "not what it says");
	await mkdir(plugin);
	await writeFile(
		join(plugin, "package.json"),
		JSON.stringify({ name: "plugin", version: "1.0.0", dependencies: { "korvale-gui": "^5.0.0" } }),
	);
	const manifest = { name: "game", dependencies: { plugin: "file:../plugin", korvale: "^5.0.0", "@korvale/core": "*", sharp: "*" } };
	await writeFile(join(project, "package.json"), JSON.stringify(manifest, null, 2));

	const getSpecifier = await provideKorvalePackages(project, "npm", archives);
	expect(getSpecifier("korvale-editor-tools")).toMatch(
		/^korvale-editor-tools@file:korvale-packages\/korvale-editor-tools-5\.5\.3-0a-\w+\.tgz$/,
	);
	expect(await readdir(join(project, "korvale-packages"))).toEqual([
		".gitignore",
		...(await readdir(archives)).filter((name) => name !== "digests.json"),
	]);
	const text = await readFile(join(project, "package.json"), "utf8");
	expect(text).toMatch(/^ {2}"name"/m);
	// A second call must find nothing to change: same entries, same indent, still no line break at
	// the end.
	await provideKorvalePackages(project, "npm", archives);
	expect(await readFile(join(project, "package.json"), "utf8")).toBe(text);

	// On Windows npm is a script, which execFile can't start without a shell. With --install-links
	// the plugin is packed and installed like any package instead of being linked.
	const install = () =>
		promisify(execFile)("npm", ["i", "--no-audit", "--no-fund", "--install-links", "--registry", registry.address], {
			cwd: project,
			shell: process.platform === "win32",
		});
	// Both builds have version 5.5.3, so only the description tells whose archive npm has
	// installed.
	const expectInstalled = async (build: string) => {
		for (const name of ["korvale", "korvale-gui", "korvale-editor-tools", "korvale-editor-cli", "@korvale/core"]) {
			const manifest = JSON.parse(await readFile(join(project, "node_modules", name, "package.json"), "utf8"));
			expect(manifest, name).toMatchObject({ version: "5.5.3", description: build });
		}
	};
	await install();
	await expectInstalled("0a");
	// Another build of the same version.
	await provideKorvalePackages(project, "npm", await packArchives("0b"));
	await install();
	await expectInstalled("0b");
	// Shows that npm did ask this registry; otherwise the empty list below would prove nothing.
	expect(registry.requests).toContain("sharp");
	expect(registry.requests.filter((path) => path.includes("korvale"))).toEqual([]);

	// Both sides are whole manifests, and chooseOwnLines leaves the markers in, so the text can't
	// be parsed.
	await writeFile(join(project, "package.json"), `<<<<<<< HEAD\n${text}=======\n${text}>>>>>>> main\n`);
	await expect(provideKorvalePackages(project, "npm", archives)).rejects.toThrow(/package\.json .*git could not merge/);
});

test("of two editors that open one project, the newer one's archives stay, and git may have met both", async () => {
	const project = join(folder, "shared");
	// These builds are numbers that getBuild can compare, and 1768000000 wins.
	const [older, newer] = [await packArchives("1767000000"), await packArchives("1768000000")];
	const open = async (archives: string) => {
		const getSpecifier = await provideKorvalePackages(project, "npm", archives);
		const files = await readdir(join(project, "korvale-packages"));
		return [getSpecifier("korvale"), files.length, await readFile(join(project, "package.json"), "utf8")];
	};
	await mkdir(project);
	await writeFile(join(project, "package.json"), '{\n\t"name": "shared",\n\t"dependencies": {}\n}\n');
	const [, , olderManifest] = await open(older);
	const state = await open(newer);
	// Five archives and .gitignore make 6, so those of the older build are gone.
	expect(state.slice(0, 2)).toEqual([expect.stringContaining("-1768000000-"), 6]);
	// The older editor finds all five newer archives with fitting digests, copies nothing and
	// names them again.
	expect(await open(older)).toEqual(state);

	const lines = (text: unknown) => String(text).match(/^\t\t"korvale": .*\n/m)![0];
	// Only the entry in "dependencies" conflicts, since match and replace both take the first.
	// chooseOwnLines keeps the older line of HEAD, which pointDependencies then overwrites with
	// the archive that findNewer has picked.
	const conflict = `<<<<<<< HEAD\n${lines(olderManifest)}=======\n${lines(state[2])}>>>>>>> main\n`;
	await writeFile(join(project, "package.json"), String(state[2]).replace(lines(state[2]), conflict));
	expect(await open(older)).toEqual(state);
});
