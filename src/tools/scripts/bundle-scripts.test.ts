import { mkdirSync, mkdtempSync, realpathSync, rmSync, writeFileSync } from "node:fs";
import { createRequire } from "node:module";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { pathToFileURL } from "node:url";
import { afterAll, expect, test } from "vitest";
import { bundleScripts } from "./bundle-scripts.ts";

const projectFolder = realpathSync(mkdtempSync(join(tmpdir(), "bundle test-")));
afterAll(() => rmSync(projectFolder, { recursive: true, force: true }));

function bundle(source: string): Promise<string[]> {
	mkdirSync(join(projectFolder, "src"), { recursive: true });
	writeFileSync(join(projectFolder, "src/game.ts"), source);
	return bundleScripts({ projectFolder, entryPoints: [join(projectFolder, "src/game.ts")], outfile: join(projectFolder, "game.cjs") });
}

test("files and settings are imported as a game's own page imports them", async () => {
	for (const name of ["sky.glsl", "hero.glb", "wood.png", "levels.json"]) {
		writeFileSync(join(projectFolder, name), `"${name}"`);
	}
	mkdirSync(join(projectFolder, "node_modules/other"), { recursive: true });
	writeFileSync(join(projectFolder, "node_modules/other/index.js"), "export const other = String(import.meta.url);");
	const sources = await bundle(`
		import sky from "../sky.glsl?raw";
		import hero from "../hero.glb?url";
		import wood from "../wood.png";
		import levels from "../levels.json";
		export { other } from "other";
		export const address = new URL("../wood.png", import.meta.url).href;
		export const found = [sky, hero, wood, levels, import.meta.env.DEV, import.meta.env.VITE_KEY];`);
	const { found, address, other } = createRequire(import.meta.url)(join(projectFolder, "game.cjs"));
	expect(address).toBe(pathToFileURL(join(projectFolder, "wood.png")).href);
	expect(other).toBe("undefined");
	expect(found).toEqual(['"sky.glsl"', join(projectFolder, "hero.glb"), join(projectFolder, "wood.png"), "levels.json", true, undefined]);
	expect(sources.sort()).toEqual(
		["hero.glb", "levels.json", "node_modules/other/index.js", "sky.glsl", "src/game.ts", "wood.png"].map((name) =>
			join(projectFolder, name),
		),
	);
});

test.each([
	["./gone", /^src\/game\.ts:1:17: ERROR: Could not resolve "\.\/gone"$/m],
	["./gone.png", /^src\/game\.ts:1:17: ERROR: Could not resolve "\.\/gone\.png"$/m],
	["nowhere", /^src\/game\.ts:1:17: ERROR: Could not resolve "nowhere"\. Is this package installed in the project\?$/m],
])("an import of %s that leads nowhere is named with its place", async (name, message) => {
	await expect(bundle(`import gone from "${name}"; console.log(gone);`)).rejects.toThrow(message);
});

test.each(["hud.css", "hud.module.css"])("%s may name pictures of the public folder, and fonts", async (name) => {
	const font = "@font-face { src: url(round.eot?#iefix), url(round.woff2?v=4.7.0), url(round.ttf) }";
	writeFileSync(join(projectFolder, name), `${font} p { background: url(/heart.svg); mask: url(/icons.svg#star) }`);
	expect(await bundle(`import "../${name}";`)).toContain(join(projectFolder, name));
});

test("a style sheet may name whatever the game's own server knows", async () => {
	writeFileSync(join(projectFolder, "hud.css"), `@import "/theme.css"; p { background: url(/api/picture) }`);
	expect(await bundle(`import "../hud.css";`)).toContain(join(projectFolder, "hud.css"));
});
