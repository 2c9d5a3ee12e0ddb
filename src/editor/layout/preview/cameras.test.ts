/*
 * Tests how the viewport's camera is aimed, what it turns about, and what the user hears about the
 * camera of the game. Most tests share a scene without graphics and a camera that are made anew
 * before each test; they start a flight, render frames until it is over and compare where the
 * camera ended. An empty list of animatables proves that no flight began. The last test uses the
 * scene of a whole editor instead.
 */
import {
	type Camera,
	FreeCamera,
	GPUParticleSystem,
	Mesh,
	MeshBuilder,
	NullEngine,
	ParticleSystem,
	PointLight,
	Scene,
	Skeleton,
	TransformNode,
	Vector3,
} from "korvale";
import { beforeEach, expect, onTestFinished, test, vi } from "vitest";
import { createSceneEditor } from "../../../../tests/support/scene-editor.ts";
import { Tween } from "../../../tools/animation/tween.ts";
import { toast } from "../../../ui/toaster.tsx";
import type { Editor } from "../../main.tsx";
import { findPivot, focusObject, switchToCamera, tellUnchosenCamera } from "./cameras.ts";

vi.mock("desktop-shell/page", () => import("../../../../tests/support/file-shell.ts"));

let scene: Scene;
let camera: FreeCamera;
beforeEach(() => {
	scene = new Scene(new NullEngine());
	// Every frame counts for the same time, however fast the machine is. The loops of 40 frames
	// rely on it: for a flight of 0.5 s, each must count for at least 12.5 ms.
	scene.useConstantAnimationDeltaTime = true;
	// Set before each test, since one of them puts another scene here.
	Tween.Scene = scene;
	camera = new FreeCamera("eye", new Vector3(0, 50, -1000), scene);
});

/**
 * Away from the line along which the new camera looks, so that the view has to turn to face it.
 */
const position = new Vector3(300, 0, 200);

/**
 * An emitter is a mesh, a point or null, and focusObject looks there for the place of the
 * particles.
 */
const flying = <T extends ParticleSystem | GPUParticleSystem>(system: T, emitter: T["emitter"]): T => Object.assign(system, { emitter });

function placed<T extends { position: Vector3 }>(node: T): T {
	node.position.copyFrom(position);
	return node;
}

test.each<{ name: string; make: () => object; moves?: boolean }>([
	{ name: "a mesh", make: () => placed(MeshBuilder.CreateBox("box", { size: 10 }, scene)), moves: true },
	{
		name: "a model, whose root has no geometry",
		// The root stays at the origin and only its child stands at the position, so looking at
		// the root's own place would fail.
		make() {
			const root = new Mesh("root", scene);
			placed(MeshBuilder.CreateBox("body", { size: 10 }, scene)).parent = root;
			return root;
		},
		moves: true,
	},
	{ name: "a group", make: () => placed(new TransformNode("group", scene)) },
	{ name: "a light", make: () => new PointLight("lamp", position.clone(), scene) },
	{ name: "another camera", make: () => new FreeCamera("other", position.clone(), scene) },
	{
		name: "particles of a mesh",
		make: () => flying(new ParticleSystem("smoke", 10, scene), placed(MeshBuilder.CreateBox("fire", {}, scene))),
	},
	{ name: "particles of a point", make: () => flying(new GPUParticleSystem("sparks", 10, scene), position) },
])("the user looks at $name", ({ make, moves = false }) => {
	focusObject(scene, make());
	for (let frame = 0; frame < 40; frame++) {
		scene.render();
	}
	// Measured from where the camera ended, since it may have moved. A dot product of 1 means that
	// it looks exactly at the position.
	const direction = position.subtract(camera.globalPosition).normalize();
	expect(Vector3.Dot(direction, camera.getDirection(Vector3.Forward()))).toBeCloseTo(1, 6);
	// Only a focus with a position of its own moves the camera. For the others it turns on the
	// spot.
	expect(Vector3.Distance(camera.position, new Vector3(0, 50, -1000)) > 1).toBe(moves);
});

test("the editor's camera sees all of a landscape that it flies away from", () => {
	// With this class name, the camera counts as the editor's own, the only one whose maxZ is
	// raised.
	Object.assign(camera, { maxZ: 1000, getClassName: () => "EditorCamera" });
	focusObject(scene, MeshBuilder.CreateGround("land", { width: 200_000, height: 200_000 }, scene));
	for (let frame = 0; frame < 40; frame++) {
		scene.render();
	}
	// The point is the middle of the far edge: the land is 200000 deep and centred on the origin.
	expect(camera.maxZ).toBeGreaterThan(Vector3.Distance(camera.position, new Vector3(0, 0, 100_000)));
});

test("a sky is everywhere, so the view doesn't turn to it", () => {
	focusObject(scene, Object.assign(MeshBuilder.CreateBox("sky", { size: 10_000 }, scene), { infiniteDistance: true }));
	expect(scene.animatables).toEqual([]);
});

test("in a running game, the view turns though the edited scene stands still", () => {
	// This other scene is never rendered, so a tween that ran on it would stand still. The flight
	// must run on the scene that focusObject was given.
	Tween.Scene = new Scene(new NullEngine());
	focusObject(scene, placed(MeshBuilder.CreateBox("box", { size: 10 }, scene)));
	for (let frame = 0; frame < 40; frame++) {
		scene.render();
	}
	expect(camera.position.z).not.toBe(-1000);
});

test("a camera that hangs on something goes to the same place as one that doesn't", () => {
	const box = placed(MeshBuilder.CreateBox("box", { size: 10 }, scene));
	const focus = () => {
		focusObject(scene, box);
		for (let frame = 0; frame < 40; frame++) {
			scene.render();
		}
		return camera.globalPosition.clone();
	};
	const start = camera.position.clone();
	const expected = focus();
	const crane = new TransformNode("crane", scene);
	crane.position.x = 500;
	crane.scaling.set(100, 100, 100);
	camera.parent = crane;
	// The same place as before, seen from the crane: (0, 50, -1000) minus (500, 0, 0), times 0.01,
	// is (-5, 0.5, -10). The crane's scaling of 100 and its position lead back to the start.
	camera.position = start.subtract(crane.position).scale(0.01);
	expect(Vector3.Distance(focus(), expected)).toBeLessThan(1e-3);
});

test("what stands nowhere, or where the user stands, changes nothing, and nothing turns a locked camera", () => {
	const other = new FreeCamera("other", camera.position.clone(), scene);
	// The first three have no place. The two cameras are where the view begins, at a distance of
	// 0, and a direction can't be computed from that.
	for (const object of [scene, new Skeleton("bones", "bones", scene), flying(new ParticleSystem("lost", 10, scene), null), other, camera]) {
		focusObject(scene, object);
	}
	// The group stands elsewhere and could be looked at, so only the lock prevents a flight here.
	camera.metadata = { isLocked: true };
	focusObject(scene, placed(new TransformNode("group", scene)));
	expect(scene.animatables).toEqual([]);
});

test("a camera that was never aimed turns about what it looks at, then about the middle of the scene; others about their target", () => {
	const box = MeshBuilder.CreateBox("box", { size: 100 }, scene);
	MeshBuilder.CreateBox("sky", { size: 5000 }, scene).infiniteDistance = true;
	box.position.set(200, 0, 0);
	camera.rotation.y = Math.PI / 2;
	// It looks past the box.
	expect(findPivot(scene, camera).asArray()).toEqual([200, 0, 0]);
	// Now the view along x meets the box: its side is at 200 - 50 = 150, at the camera's own
	// height of 10 and depth of 20. The middle found before wasn't made the target, so the camera
	// still counts as never aimed.
	camera.position.set(-300, 10, 20);
	const inView = findPivot(scene, camera);
	expect(Vector3.Distance(inView, new Vector3(150, 10, 20))).toBeLessThan(1e-6);
	// With the box gone there is nothing left to hit, so the same answer proves that the point
	// found became the camera's target.
	box.dispose();
	expect(Vector3.Distance(findPivot(scene, camera), inView)).toBeLessThan(1e-6);
});

test("of several cameras, the user hears with which one the game begins, whenever that changes", () => {
	const { editor, scene } = createSceneEditor();
	Object.assign(editor.layout.preview, { forceUpdate() {} });
	const tell = vi.spyOn(toast, "info").mockReturnValue("");
	onTestFinished(() => tell.mockRestore());
	/** What is said when the user does this. */
	const hear = (act: () => void) => {
		// Forgets earlier messages, so that only those of this act are returned; silence gives an
		// empty string.
		tell.mockClear();
		act();
		return tell.mock.calls.map(([text]) => text).join();
	};
	const play = () => tellUnchosenCamera(scene);
	const lookThrough = (camera: Camera) => () => switchToCamera(editor as Editor, camera);
	const player = new FreeCamera("Player", Vector3.Zero(), scene);
	expect(hear(play)).toBe("");
	const shot = new FreeCamera("Shot", Vector3.Zero(), scene);
	// The second start is silent because a scene is told only once.
	expect([hear(play), hear(play)]).toEqual(["The game begins with the oldest camera", ""]);
	expect(hear(lookThrough(shot))).toBe('The game now begins with "Shot".');
	// Looking through the editor's camera chooses nothing, and "Shot" is chosen already when the
	// user comes back to it.
	expect([editor.layout.preview.camera!, shot].map((camera) => hear(lookThrough(camera)))).toEqual(["", ""]);
	expect(hear(lookThrough(player))).toBe('The game now begins with "Player".');
});
