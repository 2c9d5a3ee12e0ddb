/*
 * Plays a small game without a window, once from the file that `bundleScripts` writes and once
 * from that of a plain esbuild build, and expects the same from both. Scripts go into a temporary
 * folder, while scenes are built in code and kept as text in `scenes`, from where the engine's
 * file reading is served. `play` runs one compiled file, presses keys for three rounds from title
 * to title, and returns what was logged and what was left after each round. Physics and scenes
 * must be ready before it is called.
 */
import { mkdirSync, mkdtempSync, readFileSync, realpathSync, rmSync, writeFileSync } from "node:fs";
import { createRequire } from "node:module";
import { tmpdir } from "node:os";
import { dirname, join } from "node:path";
import { type BuildOptions, build } from "esbuild";
import * as korvale from "korvale";
import { createScriptIndex } from "korvale-editor-cli";
import * as tools from "korvale-editor-tools";
import { afterAll, expect, test, vi } from "vitest";
import { bundleScripts } from "./bundle-scripts.ts";

vi.mock("desktop-shell/page", () => import("../../../tests/support/file-shell.ts"));

// A small game, written as the skill for scripts tells: a title, three levels with a ball, a pause, a high score, and back to the title.

const projectFolder = realpathSync(mkdtempSync(join(tmpdir(), "game-")));
afterAll(() => rmSync(projectFolder, { recursive: true, force: true }));

const write = (name: string, text: string) => {
	mkdirSync(dirname(join(projectFolder, name)), { recursive: true });
	writeFileSync(join(projectFolder, name), text);
};

// `coin.ts` and `exit.ts` have decorators on their fields, in the older form that this option
// turns on.
write("tsconfig.json", JSON.stringify({ compilerOptions: { experimentalDecorators: true } }));
// One object for all scripts: coins add to it, the exit reads it and the title sets it back to 0.
// It outlives the scenes, so points add up from level to level.
write("src/game.ts", "export const game = { points: 0 };");
// The signal ties the listener to the scene. Without it, the title of the first round would still
// answer Enter in the second, with a scene that is disposed.
write(
	"src/title.ts",
	`import type { Mesh } from "korvale";
	import { openScene } from "korvale-editor-tools";
	import { game } from "./game";
	export default class Title {
		constructor(public mesh: Mesh) {}
		onStart() {
			const ending = new AbortController();
			const scene = this.mesh.getScene();
			scene.onDisposeObservable.addOnce(() => ending.abort());
			console.log("title, best: " + (localStorage.getItem("best") ?? "none"));
			game.points = 0;
			window.addEventListener("keydown", ({ code }) => code === "Enter" && void openScene(scene, "level1"), { signal: ending.signal });
		}
	}`,
);
// Only the x part of the velocity is replaced, so the ball can still fall. `_held` belongs to one
// ball: in the next level it starts empty, even if the key was never released.
write(
	"src/ball.ts",
	`import type { Mesh } from "korvale";
	export default class Ball {
		private readonly _held = new Set<string>();
		constructor(public mesh: Mesh) {}
		onStart() {
			const ending = new AbortController();
			const { signal } = ending;
			const scene = this.mesh.getScene();
			scene.onDisposeObservable.addOnce(() => ending.abort());
			window.addEventListener("keydown", ({ code }) => {
				this._held.add(code);
				if (code === "KeyP") scene.isStill = !scene.isStill;
			}, { signal });
			window.addEventListener("keyup", ({ code }) => this._held.delete(code), { signal });
		}
		onUpdate() {
			const speed = this.mesh.physicsBody!.getLinearVelocity();
			speed.x = this._held.has("KeyD") ? 1500 : 0;
			this.mesh.physicsBody!.setLinearVelocity(speed);
		}
	}`,
);
// A coin counts once: it disables its mesh, and the condition is false from the next frame on.
write(
	"src/coin.ts",
	`import type { Mesh } from "korvale";
	import { visibleAsNumber } from "korvale-editor-tools";
	import { game } from "./game";
	export default class Coin {
		@visibleAsNumber("Worth") private _worth = 10;
		constructor(public mesh: Mesh) {}
		onUpdate() {
			const ball = this.mesh.getScene().getMeshByName("Ball")!;
			if (this.mesh.isEnabled() && ball.position.x > this.mesh.position.x) {
				this.mesh.setEnabled(false);
				game.points += this._worth;
			}
		}
	}`,
);
// `_isOpen` keeps later frames from opening the next scene again while it loads. Without `_next`,
// the better of the points and the stored value is kept; a missing value counts as 0, since
// `Number(null)` is 0.
write(
	"src/exit.ts",
	`import type { Mesh } from "korvale";
	import { openScene, visibleAsAsset } from "korvale-editor-tools";
	import { game } from "./game";
	export default class Exit {
		@visibleAsAsset("scene", "Next level") private _next: string | null = null;
		private _isOpen = false;
		constructor(public mesh: Mesh) {}
		onUpdate() {
			const scene = this.mesh.getScene();
			if (this._isOpen || scene.getMeshByName("Ball")!.position.x < this.mesh.position.x) return;
			this._isOpen = true;
			console.log("reached with " + game.points);
			if (!this._next) localStorage.setItem("best", String(Math.max(game.points, Number(localStorage.getItem("best")))));
			void openScene(scene, this._next ?? "title");
		}
	}`,
);
// The entry point of both builds. The names are those by which the scenes' metadata refer to
// scripts.
write("src/scripts.ts", createScriptIndex(["title.ts", "ball.ts", "coin.ts", "exit.ts"]));
// The plain build packs this package into its file. Its modules only hand over a global, so the
// game uses the very tools that the test has imported.
for (const name of [
	"index",
	"loading/gaussian-splatting",
	"loading/script/preload/plugins/gui",
	"loading/script/preload/plugins/navmesh",
]) {
	write(`node_modules/korvale-editor-tools/${name}.js`, "module.exports = globalThis.runtimePackage;");
}

/**
 * By file name, such as "level1.korvale", which is the last part of the URL that is asked for.
 */
const scenes = new Map<string, string>();

/**
 * `fill` isn't awaited, and the scene is serialized right after it: all that belongs to the scene
 * must be added before it returns.
 */
async function writeScene(name: string, fill: (add: (name: string, x: number, script?: string, values?: object) => korvale.Mesh) => void) {
	const scene = new korvale.Scene(new korvale.NullEngine());
	new korvale.FreeCamera("camera", new korvale.Vector3(0, 0, -500), scene);
	scene.metadata = { physicsGravity: [0, -981, 0] };
	fill((name, x, script, values = {}) => {
		const mesh = korvale.MeshBuilder.CreateSphere(name, { diameter: 50 }, scene);
		mesh.position.x = x;
		mesh.metadata = { scripts: script ? [{ key: script, enabled: true, values }] : [] };
		return mesh;
	});
	scenes.set(`${name}.korvale`, JSON.stringify(await korvale.SceneSerializer.SerializeAsync(scene)));
	scene.dispose();
}

/**
 * The physics travel as metadata in the scene's text; the aggregate made here is only there to be
 * serialized.
 */
const give = (mesh: korvale.Mesh, type: korvale.PhysicsShapeType, mass: number) => {
	mesh.metadata!.physicsAggregate = tools.serializePhysicsAggregate(new korvale.PhysicsAggregate(mesh, type, { mass }));
};

async function writeScenes() {
	await writeScene("title", (add) => add("Sign", 0, "title.ts"));
	for (const level of [1, 2, 3]) {
		await writeScene(`level${level}`, (add) => {
			give(add("Ball", 0, "ball.ts"), korvale.PhysicsShapeType.SPHERE, 1);
			const ground = add("Ground", 0);
			// A sphere of 50, stretched to 5000 in x: it reaches from -2500 to 2500, well past the
			// exit at 400. Its top is at -75 + 25 = -50 and the ball's lowest point at -25, so the
			// ball first falls a little.
			ground.position.y = -75;
			ground.scaling.set(100, 1, 10);
			give(ground, korvale.PhysicsShapeType.BOX, 0);
			// It lies before the exit, so it is counted before the points are logged. Only level 2
			// overrides the worth of 10: the exits tell 10, 10 + 50 = 60 and 60 + 10 = 70.
			add("Coin", 200, "coin.ts", level === 2 ? { _worth: { type: "number", value: 50 } } : {});
			// The last level gets no value, so `_next` stays null and the exit leads to the title.
			add("Exit", 400, "exit.ts", level < 3 ? { _next: { type: "asset", value: `assets/level${level + 1}.scene` } } : {});
		});
	}
}

/** The game's page, which counts its listeners. */
class GamePage extends EventTarget {
	listeners = 0;

	/**
	 * Only the signal lowers the count, so a listener whose script doesn't abort it shows up in
	 * the result.
	 */
	override addEventListener(type: string, listener: EventListener, { signal }: { signal?: AbortSignal } = {}) {
		this.listeners++;
		signal?.addEventListener("abort", () => this.listeners--);
		super.addEventListener(type, listener, { signal: signal! }); // all scripts here give one
	}
}

/**
 * The compiled game must share these modules with the test: otherwise it would not see the
 * replaced `FileReading.read`.
 */
const modules: Record<string, unknown> = { korvale, "korvale-editor-tools": tools };
const require = createRequire(import.meta.url);

async function play(file: string) {
	vi.stubGlobal("runtimePackage", tools);
	const module = { exports: {} as { scriptsMap: never } };
	// Evaluates the file anew at each call, with its own `module`, `exports` and `require`, so the
	// second game doesn't inherit the state of the first.
	const run = new Function("module", "exports", "require", readFileSync(file, "utf8"));
	run(module, module.exports, (name: string) => modules[name] ?? require(name));

	const page = new GamePage();
	// Empty for each game, hence "best: none" at its first title.
	const store = new Map<string, string>();
	vi.stubGlobal("window", page);
	vi.stubGlobal("localStorage", {
		getItem: (key: string) => store.get(key) ?? null,
		setItem: (key: string, value: string) => store.set(key, value),
	});
	const told: string[] = [];
	const log = vi.spyOn(console, "log").mockImplementation((text) => told.push(text));
	const press = (type: string, code: string) => page.dispatchEvent(Object.assign(new Event(type), { code }));

	const engine = new korvale.NullEngine();
	const title = new korvale.Scene(engine);
	await tools.loadScene("/game/", "title.korvale", title, module.exports.scriptsMap);
	engine.runRenderLoop(() => !title.isDisposed && title.render());
	const until = (isTrue: () => boolean) => vi.waitFor(() => expect(isTrue()).toBe(true), { timeout: 60_000, interval: 5 });
	// Asks for the scene at each call, because every level replaces the one before.
	const find = (name: string) => engine.scenes.at(-1)!.getMeshByName(name);
	const left: unknown[] = [];
	for (let round = 1; round <= 3; round++) {
		press("keydown", "Enter");
		// The title has no ball, so this waits for the level, and until the scene before it is
		// gone.
		await until(() => engine.scenes.length === 1 && find("Ball") !== null);
		press("keydown", "KeyD");
		await until(() => find("Ball")!.position.x > 50);
		press("keydown", "KeyP");
		// Taken after the pause began. More than five frames later, x must be exactly the same.
		const [{ x }, frame] = [find("Ball")!.position, engine.frameId];
		await until(() => engine.frameId > frame + 5);
		expect(find("Ball")!.position.x).toBe(x);
		press("keydown", "KeyP");
		// A round adds four lines, three from exits and one from the title, to that of the first
		// title: 5, 9 and 13 in all.
		while (!told.at(-1)!.startsWith("title") || told.length !== round * 4 + 1) {
			// Each level has listeners of its own, which haven't heard of a key that was pressed before.
			press("keydown", "KeyD");
			await new Promise((resolve) => setTimeout(resolve, 5));
		}
		await until(() => engine.scenes.length === 1);
		left.push([page.listeners, engine.scenes.length, engine.activeRenderLoops.length]);
	}
	// Before the globals are restored, which scripts of a running scene would still use.
	engine.dispose();
	log.mockRestore();
	vi.unstubAllGlobals();
	return { told, left };
}

test("a small game with a ball, a pause and a high score is the same played and built, and leaves nothing behind", async () => {
	await korvale.startPhysics();
	await writeScenes();
	korvale.FileReading.read = async (url) => new TextEncoder().encode(scenes.get(url.split("/").at(-1)!)!).buffer;
	const [played, built] = ["played", "built"].map((name) => join(projectFolder, `${name}.cjs`)) as [string, string];
	const entryPoints = [join(projectFolder, "src/scripts.ts")];
	await bundleScripts({ projectFolder, entryPoints, outfile: played });
	const options = { bundle: true, format: "cjs", external: ["korvale"], logLevel: "silent" } satisfies BuildOptions;
	await build({ ...options, absWorkingDir: projectFolder, entryPoints, outfile: built });
	// One after the other: both games use the same globals and the same spy on `console.log`.
	const results = [await play(played), await play(built)];
	korvale.FileReading.read = null;
	const round = ["reached with 10", "reached with 60", "reached with 70", "title, best: 70"];
	expect(results[0]!.told).toEqual(["title, best: none", ...round, ...round, ...round]);
	// After each round: the title's one listener, its scene, and two render loops. Numbers that
	// grew from round to round would mean that something is left behind.
	expect(results[0]!.left).toEqual([1, 2, 3].map(() => [1, 1, 2]));
	expect(results[1]).toEqual(results[0]);
}, 240_000);
