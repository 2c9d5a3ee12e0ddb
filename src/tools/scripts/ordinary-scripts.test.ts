/*
 * Builds a small project in a temporary folder and puts one script after another into it. Each is
 * bundled three ways: for the inspector, for playing in the editor, and by plain esbuild. The
 * first bundle goes through `extractProperties` and `readScriptValue`, the other two are started
 * on a real box in an engine without graphics, and the values have to agree. Then one property is
 * changed as the inspector saves it, and all of them are compared again. The cases share the
 * project's files, so they have to run one after another.
 */
import { mkdirSync, mkdtempSync, readFileSync, realpathSync, rmSync, writeFileSync } from "node:fs";
import { createRequire } from "node:module";
import { tmpdir } from "node:os";
import { dirname, join } from "node:path";
import { build } from "esbuild";
import * as korvale from "korvale";
import { createScriptIndex } from "korvale-editor-cli";
import * as tools from "korvale-editor-tools";
import { afterAll, expect, test, vi } from "vitest";
import { SavedValue } from "../../editor/layout/inspector/script/saved-value.ts";
import { readScriptValue, type ScriptAttachment } from "../../editor/layout/inspector/script/tools.ts";
import { bundleScripts } from "./bundle-scripts.ts";
import { extractProperties, type ScriptProperty } from "./extract-properties.ts";

vi.mock("desktop-shell/page", () => import("../../../tests/support/file-shell.ts"));

// Scripts as people write them. What the inspector shows is what the game has: played in the editor, and built by a bundler of pages.

const projectFolder = realpathSync(mkdtempSync(join(tmpdir(), "scripts-")));
afterAll(() => rmSync(projectFolder, { recursive: true, force: true }));

const write = (name: string, text: string) => {
	mkdirSync(dirname(join(projectFolder, name)), { recursive: true });
	writeFileSync(join(projectFolder, name), text);
};

const decorators = 'import { visibleAsNumber as number, visibleAsString as text, visibleAsVector3 as vector } from "korvale-editor-tools";';

// The old kind of decorators has to be switched on for the sources, and "@/tuning" is only found
// as src/tuning.ts through `paths`.
write("tsconfig.json", JSON.stringify({ compilerOptions: { experimentalDecorators: true, paths: { "@/*": ["./src/*"] } } }));
write("src/enemy.ts", `${decorators} export class Enemy { @number("Speed", { max: 5 }) speed = 4; @number() health = 9; }`);
// Closes a circle when a script extends `Levels`: the script imports this file, this file the
// index, and the index is made for that script. `scriptsMap` is therefore read only once `open` is
// called, not while the modules load.
write("src/levels.ts", 'import { scriptsMap } from "./scripts"; export class Levels { open() { return scriptsMap; } }');
write("src/scripts.ts", createScriptIndex(["script.ts"]));
write("src/tuning.ts", "export const tuning = { speed: 6 };");
write("src/tuning.json", '{ "speed": 6 }');
// Instead of the real package, bundles find files that hand out the tools this test has imported.
// Decorators in a bundle and the functions called here thus work on the same module, not on a copy
// in each bundle.
for (const name of [
	"index",
	"loading/gaussian-splatting",
	"loading/script/preload/plugins/gui",
	"loading/script/preload/plugins/navmesh",
]) {
	write(`node_modules/korvale-editor-tools/${name}.js`, "module.exports = globalThis.runtimePackage;");
}
// Has to be there before the first bundle runs, as the files above read it while they load.
vi.stubGlobal("runtimePackage", tools);
write("node_modules/easing/package.json", '{ "name": "easing", "main": "index.js" }');
write("node_modules/easing/index.js", "exports.fast = 6;");

const speed = '@number("Speed") speed = 6;';
const lamp = "const lamp = new PointLight('lamp', Vector3.Zero(), mesh.getScene()); lamp.parent = mesh;";
const engine = 'import { type Mesh, PointLight, Vector3 } from "korvale";';

/** [what it does, its source, what its properties begin with; null: only the game can tell] */
const scripts: [string, string, Record<string, unknown>][] = [
	["has a number", `export default class { ${speed} }`, { speed: 6 }],
	["has a property without a value", "export default class { @number('Speed', { min: 2 }) speed!: number; }", { speed: 2 }],
	["has a vector", `${engine} export default class { @vector() place = new Vector3(1, 2, 3); }`, { place: [1, 2, 3] }],
	["has a list for a vector", "export default class { @vector() place = [1, 2, 3]; }", { place: [1, 2, 3] }],
	["takes its object", `${engine} export default class { ${speed} constructor(public mesh: Mesh) {} }`, { speed: 6 }],
	["sets values in its constructor", "export default class { @number() speed = 1; constructor() { this.speed = 6; } }", { speed: 6 }],
	["hangs a lamp below its object", `${engine} export default class { ${speed} constructor(mesh: Mesh) { ${lamp} } }`, { speed: 6 }],
	[
		"begins where its object is",
		`${engine} export default class { ${speed} @number() height: number; constructor(mesh: Mesh) { this.height = mesh.position.y; } }`,
		{ speed: 6, height: null },
	],
	[
		"greets its object",
		"export default class { @text() greeting: string; constructor(mesh: any) { this.greeting = 'Hello ' + mesh.name; } }",
		{ greeting: null },
	],
	["extends another", 'import { Enemy } from "./enemy"; export default class extends Enemy {}', { speed: 4, health: 9 }],
	["sets what it inherits", 'import { Enemy } from "./enemy"; export default class extends Enemy { speed = 6; }', { speed: 6, health: 9 }],
	[
		"describes anew what it inherits",
		`import { Enemy } from "./enemy"; export default class extends Enemy { @number("Speed", { max: 50 }) speed = 40; }`,
		{ speed: 40, health: 9 },
	],
	[
		"has accessors",
		"export default class { _speed = 6; @number() get speed() { return this._speed; } set speed(speed) { this._speed = speed; } }",
		{ speed: 6 },
	],
	["opens levels", `import { Levels } from "./levels"; export default class extends Levels { ${speed} }`, { speed: 6 }],
	[
		"names a module by an alias",
		'import { tuning } from "@/tuning"; export default class { @number() speed = tuning.speed; }',
		{ speed: 6 },
	],
	["reads a JSON file", 'import tuning from "./tuning.json"; export default class { @number() speed = tuning.speed; }', { speed: 6 }],
	["uses a package", 'import { fast } from "easing"; export default class { @number() speed = fast; }', { speed: 6 }],
	[
		"computes its values",
		"const perMinute = 60; export default class { @number() speed = (2 * Math.PI) / perMinute; }",
		{ speed: Math.PI / 30 },
	],
	[
		"looks at the page",
		`const width = globalThis.document?.body?.clientWidth; export default class { ${speed} wide = width > 100; }`,
		{ speed: 6 },
	],
	["loads something", `export default class { ${speed} constructor() { void this.load(); } async load() { await null; } }`, { speed: 6 }],
];

const modules: Record<string, unknown> = { korvale, "korvale-editor-tools": tools };
const require = createRequire(import.meta.url);

/**
 * Runs the bundle anew at each call, so no state of its modules is carried from one start to the
 * next. Modules named above come from this test, so that the engine's classes in the bundle are
 * those of the scene; others come from Node.
 */
function load(file: string): { scriptsMap: Record<string, unknown> } {
	const module = { exports: {} as { scriptsMap: never } };
	const run = new Function("module", "exports", "require", readFileSync(file, "utf8"));
	run(module, module.exports, (name: string) => modules[name] ?? require(name));
	return module.exports;
}

/** What the script of a box has once the game has started. */
function start(file: string, script: ScriptAttachment, properties: readonly ScriptProperty[]): Record<string, unknown> {
	const scene = new korvale.Scene(new korvale.NullEngine());
	const box = korvale.MeshBuilder.CreateBox("box", {}, scene);
	// Differs from the 0 of a new box, so a height of 7 can only have been read from this object.
	box.position.y = 7;
	box.metadata = { scripts: [script] };
	const [running] = tools._applyScriptsForObject(scene, box, load(file).scriptsMap, "");
	const instance = running!.instance as Record<string, { asArray?(): unknown }>;
	// Vectors become plain lists, so that `new Vector3(1, 2, 3)` compares as [1, 2, 3]. Numbers,
	// texts and lists have no `asArray` and stay as they are.
	return Object.fromEntries(properties.map(({ propertyKey: key }) => [key, instance[key]?.asArray?.() ?? instance[key]]));
}

test.each(scripts)(
	"a script that %s has the same values in the inspector, in a played game and in a built one",
	async (_, source, expected) => {
		write("src/script.ts", `${decorators}\n${source}`);
		const entryPoints = [join(projectFolder, "src/scripts.ts")]; // as games have it
		const [shown, played, built] = ["shown", "played", "built"].map((name) => join(projectFolder, `${name}.cjs`)) as [
			string,
			string,
			string,
		];
		// Starts at the script itself, since `extractProperties` reads the default export of the
		// bundle. The games start at the index, from which `load` needs `scriptsMap`.
		await bundleScripts({ projectFolder, entryPoints: [join(projectFolder, "src/script.ts")], outfile: shown, forInspector: true });
		await bundleScripts({ projectFolder, entryPoints, outfile: played });
		await build({
			absWorkingDir: projectFolder,
			entryPoints,
			bundle: true,
			format: "cjs",
			outfile: built,
			external: ["korvale"],
			logLevel: "silent",
		});
		const properties = extractProperties(readFileSync(shown, "utf8"), shown, (name) => modules[name] ?? require(name))!;
		const script: ScriptAttachment = { key: "script.ts", enabled: true };
		// A function, because the same attachment is read again after a value has been saved in
		// it.
		const look = () => Object.fromEntries(properties.map((property) => [property.propertyKey, readScriptValue(script, property)]));
		const inGames = () => [played, built].map((file) => start(file, script, properties));

		const isTold = ([, value]: [string, unknown]) => value !== null;
		expect(Object.keys(look()).sort()).toEqual(Object.keys(expected).sort());
		expect(look()).toMatchObject(Object.fromEntries(Object.entries(expected).filter(isTold)));
		// What was null above is known in the game: { speed: 6, height: null } becomes { speed: 6,
		// height: 7 }, and the greeting ends with the name of the box.
		const own = { ...expected, ...("height" in expected && { height: 7 }), ...("greeting" in expected && { greeting: "Hello box" }) };
		expect(inGames()).toEqual([own, own]);

		const [first] = properties;
		// Must differ from what the property begins with, or the checks below would pass without
		// anything being saved. No number in the table begins with 3, and 3 also keeps to the
		// limits given there.
		const set = first!.configuration.type === "string" ? "Bye" : first!.configuration.type === "number" ? 3 : [3, 2, 1];
		new SavedValue(script, first!).value = set;
		// Only the changed property may be saved. The others must go on following the source,
		// where their maker may still change them.
		expect(Object.keys(script.values!)).toEqual([first!.propertyKey]);
		expect(look()[first!.propertyKey]).toEqual(set);
		// The list [1, 2] only provides one expected result for each of the two games. With speed
		// as the first property, { speed: 4, health: 9 } turns into { speed: 3, health: 9 }.
		expect(inGames()).toEqual([1, 2].map(() => ({ ...own, [first!.propertyKey]: set })));
	},
);
