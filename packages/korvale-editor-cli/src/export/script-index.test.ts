/*
 * Checks how scripts are found in scene data, which of them get into the index, and that the index
 * is a module that runs. Plain objects and a stub for `exists` take the place of a project. The
 * text of the index isn't only compared: it is compiled and executed, so names that would break
 * its syntax show up as errors.
 */
import { transformSync } from "esbuild";
import { expect, test } from "vitest";
import { createScriptIndex, findScripts, selectScripts } from "./script-index.ts";

const attach = (key: string, more: object = {}) => ({ key, enabled: true, owner: "box", ...more });

async function select(debugMode: boolean, ...scripts: ReturnType<typeof attach>[]) {
	const missing: string[] = [];
	// Only gone.ts is missing here. The two paths that lead out of the project count as existing,
	// so the test below proves that they are refused for their form.
	const exists = async (key: string) => key !== "gone.ts";
	const keys = await selectScripts(scripts, { debugMode, exists, onMissing: ({ key, owner }) => missing.push(`${owner}: ${key}`) });
	return { keys, missing };
}

test("scripts are found on whatever carries them", () => {
	const file = {
		metadata: { scripts: [attach("scene.ts")] },
		meshes: [{ name: "wall", instances: [{ name: "copy", metadata: { scripts: [attach("copy.ts"), { no: "script" }] } }] }],
		positions: [1, 2, 3],
	};
	expect(findScripts(file, "level.scene").map(({ key, owner }) => `${owner}: ${key}`)).toEqual(["level.scene: scene.ts", "copy: copy.ts"]);
});

test("the index holds each script once that is switched on and there", async () => {
	const scripts = [
		attach("a.ts"),
		attach("a.ts", { owner: "ball" }),
		attach("off.ts", { enabled: false }),
		attach("debug.ts", { debugOnly: true }),
		attach("gone.ts"),
		attach("gone.ts", { owner: "ball" }),
		attach("../package.ts"),
		attach("/etc/passwd.ts"),
	];
	// Told once for each attachment, not for each key, so that both owners of gone.ts are named.
	// Scripts that are switched off aren't told.
	const missing = ["box: gone.ts", "ball: gone.ts", "box: ../package.ts", "box: /etc/passwd.ts"];
	expect(await select(false, ...scripts)).toEqual({ keys: ["a.ts"], missing });
	expect(await select(true, ...scripts)).toEqual({ keys: ["a.ts", "debug.ts"], missing });
});

test("whatever scripts are called, the index is a module that passes them on", () => {
	// Each name is a trap: the first two differ only in a character that identifiers can't have,
	// others begin with a digit, equal an export of the runtime, are a reserved word, contain
	// quotes, or have ".ts" within a folder's name.
	const keys = ["player-a.ts", "player_a.ts", "3d/move-it.ts", "loadScene.ts", "class.ts", 'say "hi".ts', "scripts.ts-old/enemy.ts"];
	const text = createScriptIndex(keys);
	expect(text).toContain('import * as _3d_move_it from "./3d/move-it";');
	expect(text).toContain('from "./scripts.ts-old/enemy";');
	const { code } = transformSync(text, { loader: "ts", format: "cjs" });
	const module = { exports: {} as { scriptsMap: Record<string, string> } };
	const runtime = { loadScene: "the loader" };
	const load = (name: string) => (name === "korvale-editor-tools" ? runtime : { name });
	new Function("module", "require", code)(module, load);
	expect(module.exports).toMatchObject(runtime);
	expect(Object.keys(module.exports.scriptsMap)).toEqual(keys);
	// The map adds further names for scripts: player.ts leads to hero.ts. The entry for gone.ts is
	// left out, because its target else.ts isn't among the keys.
	expect(
		createScriptIndex(
			["hero.ts"],
			new Map([
				["player.ts", "hero.ts"],
				["gone.ts", "else.ts"],
			]),
		),
	).toContain('export const scriptsMap = {\n    "hero.ts": hero,\n\t"player.ts": hero\n};');
	expect(createScriptIndex([])).toContain("export const scriptsMap = {\n    \n};");
});
