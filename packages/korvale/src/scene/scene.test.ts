/*
 * Tests scenes through their public behaviour: which objects they list, how world matrices follow
 * written values, how nodes are saved, cloned and disposed, and what happens in a frame. Each test
 * starts with an empty scene on its own engine, and the `node` helper adds to that scene. Most
 * matrix tests write plain numbers and read the result by `getAbsolutePosition` or
 * `getWorldMatrix`, which need no frame. Tests of frames either call `render` alone or put it
 * between `beginFrame` and `endFrame`, so that several views count as one frame.
 */
import { beforeEach, describe, expect, test } from "vitest";
import { FreeCamera } from "../cameras/freeCamera.ts";
import { NullEngine } from "../engine/nullEngine.ts";
import { Matrix } from "../maths/matrix.ts";
import { Quaternion } from "../maths/quaternion.ts";
import { Vector3 } from "../maths/vector3.ts";
import { MeshBuilder } from "../meshes/index.ts";
import { AssetContainer } from "./assetContainer.ts";
import { createHelperScene } from "./helperScene.ts";
import { Scene } from "./scene.ts";
import { TransformNode } from "./transformNode.ts";

let scene: Scene;

beforeEach(() => {
	scene = new Scene(new NullEngine());
});

const node = (name: string, parent: TransformNode | null = null) => {
	const made = new TransformNode(name, scene);
	made.parent = parent;
	return made;
};

function expectNear(actual: Vector3, x: number, y: number, z: number) {
	// Rotations leave rounding errors, hence the tolerance. The message shows the actual
	// coordinates, since a failed comparison would otherwise only say false.
	expect(actual.equalsWithEpsilon(new Vector3(x, y, z), 1e-6), `${actual.asArray()}`).toBe(true);
}

test("what is made without a scene lands in the user's latest one, whatever scenes the application has for itself", () => {
	const engine = scene.getEngine();
	const homeOfNew = () => MeshBuilder.CreateBox("box").getScene();
	const helper = createHelperScene(engine);
	expect(homeOfNew()).toBe(scene);
	const game = new Scene(engine);
	createHelperScene(engine);
	expect(homeOfNew()).toBe(game);
	// Of the scenes that are left, both helpers are younger than `scene`. It still takes over,
	// because helpers are never chosen as the latest.
	game.dispose();
	expect(homeOfNew()).toBe(scene);
	helper.dispose();
	expect(homeOfNew()).toBe(scene);
});

describe("lists", () => {
	test("look-ups follow the present ids and give the first match", () => {
		const [a, b] = [node("same"), node("same")];
		expect(scene.getNodeByName("same")).toBe(a);
		// Needs more than 32 bits but is still exact as a number. Cut to 32 bits it would be 1.
		b.uniqueId = 2 ** 45 + 1;
		b.id = a.id;
		expect(scene.getNodeByUniqueId(2 ** 45 + 1)).toBe(b);
		expect(scene.getNodeById(a.id)).toBe(a);
		// The look-up compares the ids at the time of the call, so `b` becomes the first match
		// without any notice to the scene.
		a.id = "other";
		expect(scene.getNodeById(b.id)).toBe(b);
	});

	test("a removed node keeps its links and comes back last", () => {
		const root = node("root");
		const child = node("child", root);
		const last = node("last");
		scene.removeTransformNode(root);
		scene.removeTransformNode(child);
		// Removing a node that is no longer listed must change nothing.
		scene.removeTransformNode(child);
		expect(scene.rootNodes).toEqual([last]);
		expect(child.parent).toBe(root);
		expect(root.getChildren()).toEqual([child]);

		// The child returns before its parent. It has a parent, even though an unlisted one, so it
		// must not appear among the roots.
		scene.addTransformNode(child);
		scene.addTransformNode(root);
		scene.addTransformNode(root);
		expect(scene.transformNodes).toEqual([last, child, root]);
		expect(scene.rootNodes).toEqual([last, root]);
	});

	test("roots are the nodes without a parent", () => {
		const [a, b] = [node("a"), node("b")];
		b.parent = a;
		expect(scene.rootNodes).toEqual([a]);
		b.parent = null;
		// A node that becomes a root again goes to the end of the roots.
		expect(scene.rootNodes).toEqual([a, b]);
		b.parent = a;
		// The setter walks up from `b`, meets `a` and throws before it has changed a link. A
		// circle would make every walk to the root endless.
		expect(() => {
			a.parent = b;
		}).toThrow('"a" can\'t become a child of "b"');
	});

	test("while collecting is stopped, new objects join only the container", () => {
		const container = new AssetContainer(scene);
		scene.stopCollecting(container);
		const inside = node("inside");
		const kept = node("kept");
		scene.resumeCollecting();
		expect([scene.transformNodes, scene.rootNodes]).toEqual([[], []]);
		// Index 1 is `kept`. Once off the list it is neither added to the scene nor disposed with
		// the container.
		container.transformNodes.splice(1, 1);
		container.addAllToScene();
		expect(scene.rootNodes).toEqual([inside]);
		// `inside` is still on the container's list, so it is disposed and also leaves the scene
		// that it has joined.
		container.dispose();
		expect([inside.isDisposed(), kept.isDisposed()]).toEqual([true, false]);
		expect(scene.transformNodes).toEqual([]);
	});

	test("a node that ended while a container had it stays out of the scene", () => {
		const container = new AssetContainer(scene);
		scene.stopCollecting(container);
		const [kept, gone] = [new TransformNode("kept", scene), new TransformNode("gone", scene)];
		scene.resumeCollecting();
		gone.dispose();
		// Objects that report themselves as disposed are passed over, so `gone` doesn't get into
		// the scene's lists.
		container.addAllToScene();
		expect([scene.transformNodes, scene.rootNodes]).toEqual([[kept], [kept]]);
	});

	test("the next camera takes over when the active one goes", () => {
		const [a, b] = [new FreeCamera("a", Vector3.Zero(), scene), new FreeCamera("b", Vector3.Zero(), scene)];
		// The first camera became active by itself, and the second didn't replace it.
		expect(scene.activeCamera).toBe(a);
		scene.removeCamera(a);
		expect(scene.activeCamera).toBe(b);
		b.dispose();
		expect(scene.activeCamera).toBeNull();
		// A scene without a camera must get through a frame without an error.
		scene.render();
	});
});

describe("world matrices", () => {
	test("follow every written number of a node and of its ancestors", () => {
		const root = node("root");
		const arm = node("arm", root);
		const hand = node("hand", arm);
		hand.position.x = 1;
		expectNear(hand.getAbsolutePosition(), 1, 0, 0);
		root.rotation.y = Math.PI / 2;
		arm.scaling.x = 3;
		// The arm stretches 1 to 3, then the quarter turn of the root takes +x to -z, which gives
		// (0, 0, -3).
		expectNear(hand.getAbsolutePosition(), 0, 0, -3);
		// A quaternion takes precedence over `rotation`, so the quarter turn no longer counts and
		// the 3 is back on the x axis.
		root.rotationQuaternion = new Quaternion();
		expectNear(hand.getAbsolutePosition(), 3, 0, 0);
		// Written into the existing quaternion, so the change can't be noticed by comparing
		// references.
		root.rotationQuaternion.copyFrom(new Vector3(0, Math.PI, 0).toQuaternion());
		expectNear(hand.getAbsolutePosition(), -3, 0, 0);
		root.rotationQuaternion = null;
		arm.parent = null;
		// The arm no longer hangs on the root, so only its own scaling is left: 1 × 3.
		expectNear(hand.getAbsolutePosition(), 3, 0, 0);
	});

	test("rise in version only when something has moved", () => {
		const root = node("root");
		const child = node("child", root);
		new FreeCamera("camera", Vector3.Zero(), scene);
		scene.render();
		const version = child.worldVersion;
		scene.render();
		expect(child.worldVersion).toBe(version);
		root.position.y = 2;
		scene.render();
		// The version rises by exactly one, because the matrix is stored once per change, and not
		// at all when the computed one equals the stored one.
		expect(child.worldVersion).toBe(version + 1);
		expect(child.worldMatrix.getTranslation().y).toBe(2);
	});

	test("a frozen node stays where it is", () => {
		const root = node("root");
		const child = node("child", root);
		child.freezeWorldMatrix();
		root.position.x = 5;
		// Even `getAbsolutePosition`, which looks for changes, stops at a frozen node.
		expectNear(child.getAbsolutePosition(), 0, 0, 0);
		child.unfreezeWorldMatrix();
		expectNear(child.getAbsolutePosition(), 5, 0, 0);
	});

	test("setParent keeps the world transform, an assignment keeps the values", () => {
		const crane = node("crane");
		crane.position.set(10, 0, 0);
		crane.rotation.y = 1;
		crane.scaling.set(2, 2, 2);
		const box = node("box");
		box.position.set(1, 2, 3);
		box.rotation.set(0.1, 0.2, 0.3);
		// `getWorldMatrix` returns the same object every time. Without the clone, the matrix would
		// be compared with itself.
		const before = box.getWorldMatrix().clone();
		box.setParent(crane);
		expect(box.getWorldMatrix().equalsWithEpsilon(before, 1e-6)).toBe(true);
		box.setAbsolutePosition(new Vector3(7, 8, 9));
		expectNear(box.getAbsolutePosition(), 7, 8, 9);
		box.lookAt(new Vector3(7, 8, 20));
		expectNear(box.forward, 0, 0, 1);
		// A negative scaling mirrors everything below the crane and also moves the box, so the
		// next target is measured from its present place.
		crane.scaling.x = -2;
		box.lookAt(box.getAbsolutePosition().add(new Vector3(0, 0, 9)));
		expectNear(box.forward, 0, 0, 1);
	});

	// The first two cases add an offset that is not in `position`, and the third leaves the y axis
	// with length zero, so its direction can't be read back from the world matrix.
	test.each<{ name: string; change: (box: TransformNode) => void }>([
		{ name: "with a pivot", change: (box) => box.setPivotMatrix(Matrix.Translation(5, 0, 0)) },
		{ name: "with a placement of its content", change: (box) => box.setPreTransformMatrix(Matrix.Translation(5, 0, 0)) },
		{ name: "that is flat", change: (box) => box.scaling.set(1, 0, 1) },
	])("a node $name keeps its place under another parent", ({ change }) => {
		const crane = node("crane");
		crane.position.set(10, 0, 0);
		crane.rotation.y = 1;
		const box = node("box");
		box.rotation.set(0.1, 0.2, 0.3);
		change(box);
		const before = box.getWorldMatrix().clone();
		box.setParent(crane);
		expect(box.getWorldMatrix().equalsWithEpsilon(before, 1e-6)).toBe(true);
		box.setAbsolutePosition(new Vector3(7, 8, 9));
		expectNear(box.getAbsolutePosition(), 7, 8, 9);
	});

	test("a node can be put where its own position says", () => {
		const box = node("box");
		box.position.set(1, 2, 3);
		// The argument is the very vector that gets written, so its numbers must be read before
		// they are overwritten.
		box.setAbsolutePosition(box.position);
		expectNear(box.position, 1, 2, 3);
	});

	test("a pivot is the point that stays when the node rotates", () => {
		const door = node("door");
		// The matrix belongs to the hinge node, hence the clone before its translation is changed.
		door.setPivotMatrix(
			new TransformNode("hinge", scene)
				.getWorldMatrix()
				.clone()
				.setTranslation(new Vector3(-1, 0, 0)),
		);
		door.rotation.y = Math.PI / 2;
		// The pivot matrix shifts (1, 0, 0) by -1 to the origin, where a rotation has no effect,
		// so the point ends where it began.
		expectNear(Vector3.TransformPoint(new Vector3(1, 0, 0), door.getWorldMatrix()), 1, 0, 0);
	});

	// Such nodes normally depend on the camera, as the next test shows, while this camera depends
	// on the node. The circle has to end with the node at its own position, 5, and the camera 10
	// behind it.
	test.each([{ billboardMode: 7 }, { infiniteDistance: true }])("a camera follows the node with %j below which it hangs", (values) => {
		const hero = node("hero");
		Object.assign(hero, values);
		const camera = new FreeCamera("follower", new Vector3(0, 0, -10), scene);
		camera.parent = hero;
		scene.activeCamera = camera;
		hero.position.x = 5;
		scene.render();
		expect([hero, camera].map((moved) => moved.getWorldMatrix().getTranslation().asArray())).toEqual([
			[5, 0, 0],
			[5, 0, -10],
		]);
	});

	test("a billboard faces the camera, and a sky stays round it", () => {
		const camera = new FreeCamera("camera", new Vector3(0, 0, -10), scene);
		camera.setTarget(new Vector3(5, 5, 0));
		const sign = node("sign");
		sign.billboardMode = 7;
		// The sign looks in the same direction as the camera, not back at it.
		expectNear(sign.forward, ...(camera.getDirection(Vector3.Forward()).asArray() as [number, number, number]));
		const sky = node("sky");
		sky.infiniteDistance = true;
		// The sky's own position is zero, so it lands exactly on the camera.
		expectNear(sky.getAbsolutePosition(), 0, 0, -10);
	});
});

describe("nodes", () => {
	test("links to the scene are not among the enumerable fields", () => {
		const child = node("child", node("root"));
		const keys = Object.keys(child);
		expect(keys).toEqual(expect.arrayContaining(["position", "rotation", "scaling", "metadata"]));
		// `Object.values` skips symbol keys, and the scene and parent are held under one.
		expect(Object.values(child)).not.toContain(scene);
		expect(Object.values(child)).not.toContain(child.parent);
	});

	test("enabled means the node and all above it", () => {
		const root = node("root");
		const child = node("child", root);
		root.setEnabled(false);
		// With false, only the node's own flag is asked, which the parent's doesn't alter.
		expect([child.isEnabled(), child.isEnabled(false)]).toEqual([false, true]);
	});

	test("ending a node ends what hangs on it, or frees it", () => {
		const [root, other] = [node("root"), node("other")];
		const [child, free] = [node("child", root), node("free", other)];
		root.dispose();
		// A second call returns at once.
		root.dispose();
		// With true, `free` loses its parent instead of being disposed, and so becomes a root.
		other.dispose(true);
		expect([child.isDisposed(), free.isDisposed()]).toEqual([true, false]);
		expect(scene.rootNodes).toEqual([free]);
	});

	test("a record gives the same node again, and the same record", () => {
		const source = node("source", node("root"));
		source.uniqueId = 2 ** 50 + 3;
		source.position.set(1, 2, 3);
		source.rotationQuaternion = new Quaternion(0, 1, 0, 0);
		source.metadata = { scripts: [{ key: "a.ts" }] };
		source.setEnabled(false);
		// The trip through text proves that the record is plain data, and that an id as large as 2
		// ** 50 + 3 survives it exactly.
		const record = JSON.parse(JSON.stringify(source.serialize()));
		expect(record.parentId).toBe(source.parent!.uniqueId);
		const parsed = TransformNode.Parse(record, scene);
		expect(parsed._waitingParentId).toBe(source.parent!.uniqueId);
		// Parsing only stores the parent's id. Until the parent is set, the new record would lack
		// `parentId`.
		parsed.parent = source.parent;
		expect(parsed.serialize()).toEqual(record);
	});

	test("a clone takes its children along and shares no metadata", () => {
		const root = node("root");
		root.metadata = { a: { b: 1 } };
		node("hand", root).position.x = 4;
		const clone = root.clone("copy")!;
		// Written one level down, because a shallow copy would still share the inner object.
		clone.metadata!.a.b = 2;
		expect(root.metadata.a.b).toBe(1);
		// The child's name starts with that of its new parent, and its position is copied with it.
		expect(clone.getChildren().map((child) => [child.name, (child as TransformNode).position.x])).toEqual([["copy.hand", 4]]);
		expect(clone.id).not.toBe(root.id);
	});
});

describe("a frame", () => {
	test("advances once, however many views show the scene", () => {
		const engine = scene.getEngine();
		let steps = 0;
		let frames = 0;
		scene.onBeforeAnimationsObservable.add(() => steps++);
		scene.onAfterRenderObservable.add(() => frames++);
		engine.beginFrame();
		scene.render();
		scene.render();
		engine.endFrame();
		// Both views are drawn, but the animations advance only with the first.
		expect([steps, frames]).toEqual([1, 2]);
		// One that was still for the first view is so for all.
		scene.isStill = true;
		engine.beginFrame();
		scene.render();
		// Too late for this frame: the first view was still, so the second advances nothing either
		// and `steps` stays at 1.
		scene.isStill = false;
		scene.render();
		engine.endFrame();
		expect(steps).toBe(1);
	});

	test("an error of a script reaches the caller, and the next frame works", () => {
		// The listener runs only once, so the second render fails only if the broken frame has
		// left something behind.
		scene.onBeforeRenderObservable.addOnce(() => {
			throw new Error("script");
		});
		expect(() => scene.render()).toThrow("script");
		scene.render();
	});

	test("a scene that is kept for the way back has no part in what happens meanwhile", () => {
		const engine = scene.getEngine();
		const camera = new FreeCamera("camera", new Vector3(), scene);
		const level = new Scene(engine);
		const draw = (shown: Scene) => {
			engine.beginFrame();
			shown.render();
			engine.endFrame();
		};
		draw(scene);
		expect(scene._isCovered).toBe(false);
		// Two whole frames pass in which only the other scene is drawn.
		draw(level);
		draw(level);
		expect([scene._isCovered, level._isCovered]).toEqual([true, false]);
		// This turn arrives while the scene is covered. It has to be dropped, not carried out on
		// return.
		camera.cameraRotation.set(0, 5);
		draw(scene);
		expect(camera.rotation.y).toBe(0);
	});

	test("a game that draws every second frame loses nothing of what the player drags", () => {
		const engine = scene.getEngine();
		const camera = new FreeCamera("camera", new Vector3(), scene);
		scene.useConstantAnimationDeltaTime = true;
		for (const isDrawn of [true, false, true]) {
			engine.beginFrame();
			// The turn comes in the frame that isn't drawn. One skipped frame doesn't cover the
			// scene, so the third frame must still apply it.
			camera.cameraRotation.y += isDrawn ? 0 : 0.1;
			isDrawn && scene.render();
			engine.endFrame();
		}
		expect(camera.rotation.y).toBeGreaterThan(0.01);
	});

	test("a frame that fails for want of a position names the object", () => {
		const camera = new FreeCamera("Player", new Vector3(), scene);
		const points: Vector3[] = [];
		// The array is empty, so this assigns undefined. The exclamation mark only satisfies the
		// compiler.
		camera.position = points[0]!;
		expect(() => scene.render()).toThrow('The position of "Player" is undefined');
	});

	test("a disposed scene is empty, silent and gone from its engine, even if a listener fails", () => {
		const ended: string[] = [];
		node("child", node("root")).onDisposeObservable.add((ending) => ended.push(ending.name));
		scene.onDisposeObservable.add(() => ended.push(`scene ${scene.isDisposed}`));
		scene.onDisposeObservable.add(() => {
			throw new Error("script");
		});
		// The error reaches the caller, yet the nodes end as well, after the scene's own
		// listeners, which already see `isDisposed` as true.
		expect(() => scene.dispose()).toThrow("script");
		scene.dispose();
		// Neither a second `dispose` nor a late `render` may throw or notify anyone again.
		scene.render();
		expect(ended).toEqual(["scene true", "child"]);
		expect(scene.getEngine().scenes).toEqual([]);
		expect(scene.transformNodes).toEqual([]);
	});
});
