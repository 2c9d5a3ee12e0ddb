import { mkdir, readFile, rm, writeFile } from "node:fs/promises";
import { join } from "node:path";
import * as core from "@recast-navigation/core";
import * as generators from "@recast-navigation/generators";
import { build } from "esbuild";
import { FileReading, type Mesh, MeshBuilder, NullEngine, Scene, Vector3 } from "korvale";
import { NavigationPlugin } from "korvale-addons";
import { loadScene, type PlacedNavigation } from "korvale-editor-tools";
import "../../../../packages/korvale-editor-tools/src/loading/script/preload/plugins/navmesh.ts";
import { afterEach, beforeAll, expect, test, vi } from "vitest";
import { createSceneEditor } from "../../../../tests/support/scene-editor.ts";
import { project, scenePath, startWithSceneFolder } from "../../../../tests/support/scene-folder.ts";
import { exportProject } from "../../../project/export/export.ts";
import { packProject } from "../../../project/pack/pack.ts";
import { saveScene } from "../../../project/save/scene.ts";
import { projectConfiguration } from "../../../tools/project-configuration.ts";
import { generateNavMesh } from "./generate/generate-nav-mesh.ts";
import { getStaticMeshes } from "./meshes.ts";
import { placeObstacles } from "./obstacles.ts";

vi.mock("desktop-shell/page", () => import("../../../../tests/support/file-shell.ts"));
vi.mock("../../../project/progress.tsx", () => import("../../../../tests/support/progress.ts"));
vi.stubGlobal("requestAnimationFrame", (callback: () => void) => setTimeout(callback));

beforeAll(() => core.init());
startWithSceneFolder();
afterEach(() => {
	FileReading.read = null;
	projectConfiguration.path = null;
});

const folder = "assets/yard.navmesh";

/** A project whose scene has a ground, a crate across the way, and a guard with a script that names the navigation mesh. */
async function createProject() {
	projectConfiguration.path = join(project(), "project.kvleditor");
	const window = createSceneEditor({ projectPath: projectConfiguration.path, lastOpenedScenePath: scenePath() });
	const { scene, editor } = window;
	const ground = MeshBuilder.CreateGround("ground", { width: 2000, height: 2000 }, scene);
	const crate = MeshBuilder.CreateBox("crate", { width: 100, height: 100, depth: 900 }, scene);
	crate.position.y = 50;
	const guard = MeshBuilder.CreateBox("guard", { size: 40 }, scene);
	guard.position.x = -800;
	const values = { walk: { type: "asset", value: folder } };
	guard.metadata = { scripts: [{ _id: "guard", key: "guard.ts", enabled: true, debugOnly: false, values }] };

	const library = { ...core, ...generators };
	const plugin = new NavigationPlugin(library);
	plugin.generate = (meshes, parameters) => generateNavMesh(library, meshes, parameters, null);
	await plugin.createNavMesh(getStaticMeshes(scene, [{ id: ground.id, enabled: true }]), { cs: 10, ch: 1, walkableRadius: 2 });
	const [navMesh, tileCache] = [plugin.writeNavMesh(), plugin.writeTileCache()];
	const obstacleMeshes = [{ id: crate.id, enabled: true, type: "box" as const }];
	for (const { mesh } of placeObstacles(scene, plugin, obstacleMeshes, true, () => {})) {
		mesh!.dispose(false, true);
	}
	await mkdir(join(project(), folder), { recursive: true });
	await writeFile(join(project(), folder, "config.json"), JSON.stringify({ obstacleMeshes }));
	await writeFile(join(project(), folder, "navmesh.bin"), navMesh);
	await writeFile(join(project(), folder, "tilecache.bin"), tileCache);
	plugin.dispose();
	await mkdir(join(project(), "src"));
	await writeFile(join(project(), "src/guard.ts"), "// The test brings it.");
	expect(await saveScene(editor, project(), scenePath())).toBe(true);
	editor.layout.preview.loadedScenePath = scenePath();
	return window;
}

/** As a user writes it. */
class Guard {
	walk!: PlacedNavigation;
	farthest = 0;
	private way: { x: number; z: number }[] = [];

	constructor(private readonly mesh: Mesh) {}

	onStart() {
		this.go(800);
	}

	private go(x: number) {
		this.farthest = 0;
		this.way = this.walk.navMeshQuery!.computePath(this.mesh.position, { x, y: 0, z: 0 }).path;
	}

	onUpdate() {
		const [next] = this.way;
		if (next) {
			const { position } = this.mesh;
			const left = new Vector3(next.x - position.x, 0, next.z - position.z);
			left.length() < 20 ? this.way.shift() : position.addInPlace(left.normalize().scale(15));
			this.farthest = Math.max(this.farthest, Math.abs(position.z));
		}
	}

	goBackWithoutCrate() {
		const crate = this.mesh.getScene().getMeshByName("crate")!;
		this.walk.removeObstacle(this.walk.getObstacle(crate)!);
		this.go(-800);
	}
}

test("a guard finds his way round the crate, in the exported scene and in a packed project", async () => {
	const { editor, lines } = await createProject();
	const makeGame = {
		exported: () => exportProject(editor, { noDialog: true, noProgress: true }),
		packed: async () => expect(await packProject(editor, project())).toEqual([]),
	};
	for (const [name, make] of Object.entries(makeGame)) {
		await rm(join(project(), "public"), { recursive: true, force: true });
		await make();
		expect(lines.filter((line) => line.startsWith("error"))).toEqual([]);
		FileReading.read = async (url) => new Uint8Array(await readFile(url)).buffer;
		const game = new Scene(new NullEngine());
		const guards: Guard[] = [];
		const module = {
			default: class extends Guard {
				constructor(mesh: Mesh) {
					super(mesh);
					guards.push(this);
				}
			},
		};
		await loadScene(`${join(project(), "public/scene")}/`, "main.korvale", game, { "guard.ts": module });
		const guard = game.getMeshByName("guard")!;
		const walk = () => {
			for (let frame = 0; frame < 300; frame++) {
				game.render();
			}
			return { place: Math.round(guard.position.x / 100), farthest: guards[0]!.farthest };
		};
		const there = walk();
		expect([name, there.place]).toEqual([name, 8]);
		expect(there.farthest).toBeGreaterThan(450);
		guards[0]!.goBackWithoutCrate();
		const back = walk();
		expect([name, back.place]).toEqual([name, -8]);
		expect(back.farthest).toBeLessThan(5);
		game.dispose();
		FileReading.read = null;
	}
});

test("a game loads nothing of the navigation library before a script names a navigation mesh", async () => {
	const { metafile } = await build({
		stdin: {
			contents: `import "korvale-editor-tools"; import "korvale-editor-tools/loading/script/preload/plugins/navmesh";`,
			resolveDir: import.meta.dirname,
		},
		bundle: true,
		splitting: true,
		format: "esm",
		outdir: "game",
		write: false,
		metafile: true,
		external: ["node:*"],
		logLevel: "error",
	});
	const loaded = new Set<string>();
	const load = (name: string) => {
		if (!loaded.has(name)) {
			loaded.add(name);
			for (const { path, kind } of metafile.outputs[name]!.imports) {
				kind === "import-statement" && metafile.outputs[path] && load(path);
			}
		}
	};
	load("game/stdin.js");
	const isNavigation = (name: string) => Object.keys(metafile.outputs[name]!.inputs).some((path) => /recast|korvale-addons/.test(path));
	const all = Object.keys(metafile.outputs);
	expect([all.some(isNavigation), [...loaded].some(isNavigation)]).toEqual([true, false]);
});
