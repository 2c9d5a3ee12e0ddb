/*
 * Attaches small scripts to scenes and nodes through their metadata, as saved scenes do, and
 * checks which values they receive and when their methods are called. `_applyScriptsForObject`
 * creates the instances. The tests about frames then call `startScripts` and cause updates by
 * rendering or by notifying the observable. The functions that mark a property as visible are
 * called directly on the prototype, without decorator syntax.
 */
import { NullEngine, Scene, TransformNode, Vector3 } from "korvale";
import { expect, test } from "vitest";
import { _applyScriptsForObject, _preloadScriptsAssets, startScripts } from "./run-scripts.ts";
import { scriptAssetsCache } from "./script-assets.ts";
import { visibleAsEntity, visibleAsNumber, visibleAsVector2, visibleAsVector3 } from "./visible-in-inspector.ts";

test("a script gets the values that it shows, and no others", () => {
	class Door {
		speed = 1;
		width = 4;
		size: unknown;
		open() {
			return "opened";
		}
	}
	visibleAsNumber()(Door.prototype, "speed");
	visibleAsNumber()(Door.prototype, "width");
	visibleAsVector2("Size", { min: 2 })(Door.prototype, "size");
	const scene = new Scene(new NullEngine());
	// Only "speed" is both shown and saved. "open" would replace the method if it were applied,
	// and "gone" would add a property. "width" has no saved value and keeps 4, while "size" has no
	// value at all and starts at its minimum of 2.
	const values = { speed: { type: "number", value: 7 }, open: { type: "boolean", value: true }, gone: { type: "number", value: 1 } };
	scene.metadata = { scripts: [{ key: "door.ts", enabled: true, values }] };
	const [script] = _applyScriptsForObject(scene, scene, { "door.ts": { default: Door } }, "");
	const door = script!.instance as Door;
	expect(door.open()).toBe("opened");
	expect(door).toEqual({ speed: 7, width: 4, size: expect.objectContaining({ x: 2, y: 2 }) });
});

/**
 * Runs a class as the script of a new scene and returns its instance. The type `never` fits any
 * variable, so callers need no cast.
 */
const run = (type: new (object: object) => object, values: Record<string, { type: string; value: unknown }> = {}) => {
	const scene = new Scene(new NullEngine());
	scene.metadata = { scripts: [{ key: "door.ts", enabled: true, values }] };
	return _applyScriptsForObject(scene, scene, { "door.ts": { default: type } }, "")[0]!.instance as never;
};

test("what no user has set is as the script sets it, and what was saved for another type doesn't count", () => {
	class Door {
		place = new Vector3(1, 2, 3);
		size = [5, 6];
		owner: unknown;
		constructor(object: object) {
			this.owner = object;
		}
	}
	visibleAsVector3()(Door.prototype, "place");
	visibleAsVector2()(Door.prototype, "size");
	visibleAsEntity("node")(Door.prototype, "owner");
	// The number saved for "place" doesn't fit a vector, and null for "owner" counts as not set.
	// So the vector stays, and the owner is still the scene that the constructor received.
	const door: Door = run(Door, { place: { type: "number", value: 4 }, owner: { type: "entity", value: null } });
	expect(door.place.asArray()).toEqual([1, 2, 3]);
	expect(door.size).toMatchObject({ x: 5, y: 6 });
	expect(door.owner).toBeInstanceOf(Scene);
});

test("accessors get their values once, and those that can only be read keep theirs", () => {
	const given: unknown[] = [];
	class Door {
		set speed(value: number) {
			// Records each assignment, so a second one would show up in the list.
			given.push(value);
		}
		get width() {
			return 4;
		}
	}
	visibleAsNumber()(Door.prototype, "speed");
	// Has no setter. Assigning to it would throw in module code, so the saved 1 must be skipped.
	visibleAsNumber()(Door.prototype, "width");
	const door: Door = run(Door, { speed: { type: "number", value: 7 }, width: { type: "number", value: 1 } });
	expect([given, door.width]).toEqual([[7], 4]);
});

test("a property that became a constant is what the script says", () => {
	class Door {
		speed = 3;
	}
	// The class marks nothing as visible, so the saved 7 finds no property to go to.
	expect(run(Door, { speed: { type: "number", value: 7 } })).toEqual({ speed: 3 });
});

test("only files of properties that a script still shows are loaded", async () => {
	class Door {
		speed = 3;
	}
	visibleAsNumber()(Door.prototype, "speed");
	const scene = new Scene(new NullEngine());
	// "menu" isn't shown any more, and "speed" is now shown as a number. What counts is the type
	// that the script declares, not the one that was saved, so neither path is loaded.
	const values = { menu: { type: "asset", value: "assets/old.gui" }, speed: { type: "asset", value: "assets/a.json" } };
	scene.metadata = { scripts: [{ key: "door.ts", enabled: true, values }] };
	await _preloadScriptsAssets([scene], { "door.ts": { default: Door } }, scene, "");
	expect([...scriptAssetsCache.get(scene)!.keys()]).toEqual([]);
});

test("a script doesn't run any more once another one has disposed their object", () => {
	const scene = new Scene(new NullEngine());
	const node = new TransformNode("door", scene);
	const updates: string[] = [];
	node.metadata = { scripts: ["first", "second"].map((key) => ({ key, enabled: true })) };
	const scriptsMap = {
		first: { onUpdate: () => node.dispose() },
		second: { onUpdate: () => updates.push("second") },
	};
	_applyScriptsForObject(scene, node, scriptsMap, "");
	startScripts(scene, [node]);
	// Triggers the updates of one frame without rendering.
	scene.onBeforeAnimationsObservable.notify(scene);
	expect(updates).toEqual([]);
});

test("the scripts of a clone run from when the game asks for them", () => {
	const scene = new Scene(new NullEngine());
	const enemy = new TransformNode("enemy", scene);
	enemy.metadata = { scripts: [{ key: "enemy.ts", enabled: true }] };
	const calls: string[] = [];
	const scripts = {
		"enemy.ts": {
			onStart: ({ name }: TransformNode) => calls.push(`${name} starts`),
			onUpdate: ({ name }: TransformNode) => calls.push(name),
		},
	};
	_applyScriptsForObject(scene, enemy, scripts, "");
	expect(calls).toEqual([]);
	startScripts(scene, [enemy]);
	// Made after the start, the clone has no instances yet, so the next frame updates only the
	// enemy.
	const clone = enemy.clone("clone")!;
	scene.render();
	// The scene is already running, so this calls `onStart` at once, and the following frame
	// updates both.
	_applyScriptsForObject(scene, clone, scripts, "");
	scene.render();
	clone.dispose();
	scene.render();
	// One start and one frame of the enemy alone, then the clone's start and a frame of both, then
	// a frame after the clone is disposed.
	expect(calls).toEqual(["enemy starts", "enemy", "clone starts", "enemy", "clone", "enemy"]);
});
