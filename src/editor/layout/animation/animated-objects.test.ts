/*
 * Checks that animation tracks survive every way an object can travel. One scene is animated,
 * saved, reopened, saved again, cloned object by object, exported and loaded as a game. After each
 * load or copy, the value halfway through the track is compared with the one expected.
 */
import { readFile } from "node:fs/promises";
import { join } from "node:path";
import { FileReading, GetPropertyByPath, type Node, NullEngine, Scene } from "korvale";
import { loadScene } from "korvale-editor-tools";
import { afterEach, expect, test, vi } from "vitest";
import { createScene, openScene, project, readFolder, scenePath, startWithSceneFolder } from "../../../../tests/support/scene-folder.ts";
import { getKind } from "../../../kinds/index.ts";
import { exportProject } from "../../../project/export/export.ts";
import { saveScene } from "../../../project/save/scene.ts";
import { isCollisionInstancedMesh } from "../../../tools/guards/nodes.ts";
import { type AnimatedObject, addTrack } from "../../edits/animation-tracks.ts";
import { showFrame } from "./playback.ts";

vi.mock("desktop-shell/page", () => import("../../../../tests/support/file-shell.ts"));
vi.mock("../../../project/progress.tsx", () => import("../../../../tests/support/progress.ts"));
vi.stubGlobal("requestAnimationFrame", (callback: () => void) => setTimeout(callback));

startWithSceneFolder();
afterEach(() => {
	// The test replaces this global reader; without the reset it would outlive the test.
	FileReading.read = null;
});

type Animated = AnimatedObject & { id: string; name: string };

/** All that has a row in the tree and can be animated, by its id. */
function listObjects(scene: Scene): Map<string, Animated> {
	const nodes: Node[] = [...scene.meshes, ...scene.transformNodes, ...scene.lights, ...scene.cameras];
	const isOwn = (node: Node) =>
		!["EditorCamera", "ClusteredLightContainer", "CollisionMesh"].includes(node.getClassName()) && !isCollisionInstancedMesh(node);
	// Systems generated by a node are left out.
	const systems = scene.particleSystems.filter((system) => !system.isNodeGenerated);
	return new Map([...nodes.filter(isOwn), ...systems].map((object): [string, Animated] => [object.id, object]));
}

/** The first of these that an object has is animated. */
const paths = ["position.x", "intensity", "emitRate", "fov", "fogDensity"];
/**
 * Order decides: an object with both a position and an intensity is animated on position.x.
 */
const findPath = (object: object) => paths.find((path) => typeof GetPropertyByPath(object, path) === "number")!;

/** It moves from 1 to 3 in a second. */
function animate(object: AnimatedObject) {
	const path = findPath(object);
	addTrack(object, path);
	const track = object.animations.at(-1)!;
	expect(track.targetProperty).toBe(path);
	// Relies on addTrack giving a new track at least two keys.
	const [first, last] = track.getKeys();
	Object.assign(first!, { value: 1 });
	Object.assign(last!, { value: 3 });
}

/**
 * Returns the values at frames 30 and 0. With keys of 1 and 3 that is [2, 1], and the object is
 * left at its first value, which the next save then finds.
 */
function readHalfWay(object: AnimatedObject) {
	showFrame(object, 30);
	const value = GetPropertyByPath(object, findPath(object));
	showFrame(object, 0);
	return [value, GetPropertyByPath(object, findPath(object))];
}

test("whatever can be animated keeps its tracks in its scene's folder, in copies and in games", async () => {
	const { editor, scene } = await createScene();
	const objects = listObjects(scene);
	// Keeps the loops below from passing on a nearly empty list.
	expect(objects.size).toBeGreaterThan(15);
	for (const object of [scene, ...objects.values()]) {
		animate(object);
		expect(readHalfWay(object)).toEqual([2, 1]);
	}
	expect(await saveScene(editor, project(), scenePath())).toBe(true);
	const saved = await readFolder();

	const again = await openScene();
	const loaded = listObjects(again.scene);
	for (const [id, object] of [["scene", again.scene] as const, ...loaded]) {
		// The id is compared too, so that a failure names the object.
		expect([id, readHalfWay(object)]).toEqual([id, [2, 1]]);
	}
	expect(await again.save()).toBe(true);
	// Loading and saving again must not alter the folder.
	expect(await readFolder()).toEqual(saved);

	for (const [id, object] of loaded) {
		const copy = getKind(object)?.clone?.(object as never, `${object.name} copy`, {});
		// Kinds without a clone function are skipped.
		if (copy) {
			expect([id, readHalfWay(copy as AnimatedObject)]).toEqual([id, [2, 1]]);
			(copy as unknown as Node).dispose();
		}
	}

	Object.assign(again.editor.state, { projectPath: join(project(), "project.kvleditor"), lastOpenedScenePath: scenePath() });
	expect(await exportProject(again.editor, { noDialog: true, noProgress: true, sceneOnly: true })).toBe(true);
	// A Node Buffer can be a view of a larger pool; copying it yields an ArrayBuffer of exactly
	// the file's bytes.
	FileReading.read = async (url) => new Uint8Array(await readFile(url)).buffer;
	const game = new Scene(new NullEngine());
	await loadScene(`${project()}/public/scene/`, "main.korvale", game);
	const played = listObjects(game);
	// Ids come from the reopened scene, so an object that the export lost fails here.
	for (const id of ["scene", ...loaded.keys()]) {
		const object = id === "scene" ? game : played.get(id)!;
		game.beginAnimation(object, 0, 60).goToFrame(30);
		expect([id, GetPropertyByPath(object, findPath(object))]).toEqual([id, 2]);
	}
});
