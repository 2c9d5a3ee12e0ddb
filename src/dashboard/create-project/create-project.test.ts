/*
 * Runs `setupTemplate` on real temporary folders, while the archive, the installation of packages
 * and the trust in projects are replaced. The tests cover what is left after a failure, how a
 * package gets its name, when Yarn gets settings, and a setting of the template's scene.
 */
import { mkdir, mkdtemp, readdir, readFile, writeFile } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { Scene } from "korvale";
import { expect, onTestFinished, test, vi } from "vitest";
import { clean, shell } from "../../../tests/support/file-shell.ts";
import { setupTemplate } from "./create-project.ts";

/**
 * What the replaced archive holds. The names of the packages matter: a game mustn't be called like
 * one of its dependencies.
 */
const content = {
	"project.kvleditor": "{}",
	".gitignore": "node_modules\n.env\n",
	"src/scripts.ts": "",
	"package.json": '{ "name": "my-game", "dependencies": { "vite": "8" }, "optionalDependencies": { "electron": "39" } }',
};
vi.mock("desktop-shell/page", async () => ({
	...(await import("../../../tests/support/file-shell.ts")),
	archives: {
		async extractTarGz(_archive: string, folder: string) {
			// The folder has to exist before `src/scripts.ts` is written into it.
			await mkdir(join(folder, "src"));
			await Promise.all(Object.entries(content).map(([name, text]) => writeFile(join(folder, name), text)));
		},
	},
}));
vi.mock("../../project/install/korvale-packages.ts", () => ({ provideKorvalePackages: async () => {} }));
vi.mock("../../tools/application-folder.ts", () => ({ getApplicationFolder: (name: string) => name }));
vi.mock("../../tools/project-trust.ts", () => ({ trustProject: async () => {} }));

test("a project that can't be made leaves the folder as it was, and the next try can use it", async () => {
	const folder = await mkdtemp(join(tmpdir(), "new-project-"));
	onTestFinished(() => clean(folder));
	await writeFile(join(folder, ".gitignore"), "notes\n");
	await writeFile(join(folder, "README.md"), "As a new repository has it");
	// The archive is unpacked by Node itself, past this hook. So the failure strikes later, when
	// `src` is moved out of the draft, and entries that were moved before it have to be removed
	// again.
	shell.beforeChange = (_, path) => {
		if (path.endsWith("/src")) {
			throw new Error("The disk is full.");
		}
	};
	await expect(setupTemplate(folder, "vanillajs", "pnpm")).rejects.toThrow("The disk is full.");
	// The draft is gone as well, as its folder would be listed here.
	expect(await readdir(folder)).toEqual([".gitignore", "README.md"]);
	expect(await readFile(join(folder, ".gitignore"), "utf8")).toBe("notes\n");

	shell.reset();
	await setupTemplate(folder, "vanillajs", "pnpm");
	expect((await readdir(folder)).sort()).toEqual([".gitignore", "README.md", "package.json", "project.kvleditor", "src"]);
	// The folder's own rule stays first. The template's "node_modules" and ".env" follow, and the
	// empty piece after its last line break is dropped.
	expect(await readFile(join(folder, ".gitignore"), "utf8")).toBe("notes\nnode_modules\n.env\n");
	expect(JSON.parse(await readFile(join(folder, "project.kvleditor"), "utf8")).packageManager).toBe("pnpm");
});

// "Space Race (2)" first becomes "space-race-2-", then loses the hyphen at its end. "宇宙" has no
// letter that may stay, so nothing is left of it, and "vite" and "electron" are packages the
// template depends on. These three get a random name.
test.each([
	["Space Race (2)", /^space-race-2$/],
	["宇宙", /^game-[0-9a-f]{8}$/],
	["Vite", /^game-[0-9a-f]{8}$/],
	["Electron", /^game-[0-9a-f]{8}$/],
])("the game in the folder %s has a name of its own", async (name, expected) => {
	const folder = await mkdtemp(join(tmpdir(), "named-project-"));
	onTestFinished(() => clean(folder));
	await mkdir(join(folder, name));
	await setupTemplate(join(folder, name), "electron", "npm");
	expect(JSON.parse(await readFile(join(folder, name, "package.json"), "utf8")).name).toMatch(expected);
});

test("new projects with Yarn get a folder of packages, and those of a workspace its settings", async () => {
	const folder = await mkdtemp(join(tmpdir(), "yarn-project-"));
	onTestFinished(() => clean(folder));
	const create = async (name: string) => {
		await mkdir(join(folder, name));
		await setupTemplate(join(folder, name), "vanillajs", "yarn");
		// A missing file reads as null, which stands for a project without settings of its own.
		return readFile(join(folder, name, ".yarnrc.yml"), "utf8").catch(() => null);
	};
	expect(await create("alone")).toBe("nodeLinker: node-modules\n");
	// The search for a lock file begins in the parent folder, so this one turns the next project
	// into part of a workspace.
	await writeFile(join(folder, "yarn.lock"), "");
	expect(await create("game")).toBeNull();
});

test("the scene of new projects has no fog, since scenes that are added take over its settings", async () => {
	// Reads the template's source in the repository, not an archive built from it.
	const config = new URL("../../../templates/shared/assets/example.scene/config.json", import.meta.url);
	expect(JSON.parse(await readFile(config, "utf8")).fog.fogMode).toBe(Scene.FOGMODE_NONE);
});
