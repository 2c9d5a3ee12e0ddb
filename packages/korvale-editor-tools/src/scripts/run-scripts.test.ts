import { NullEngine, Scene } from "korvale";
import { expect, test } from "vitest";
import { _applyScriptsForObject } from "./run-scripts.ts";
import { visibleAsNumber, visibleAsVector2 } from "./visible-in-inspector.ts";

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
	const values = { speed: { type: "number", value: 7 }, open: { type: "boolean", value: true }, gone: { type: "number", value: 1 } };
	scene.metadata = { scripts: [{ key: "door.ts", enabled: true, values }] };
	const [script] = _applyScriptsForObject(scene, scene, { "door.ts": { default: Door } }, "");
	const door = script!.instance as Door;
	expect(door.open()).toBe("opened");
	expect(door).toEqual({ speed: 7, width: 4, size: expect.objectContaining({ x: 2, y: 2 }) });
});
