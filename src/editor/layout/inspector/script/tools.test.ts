import { expect, test, vi } from "vitest";
import { projectConfiguration } from "../../../../tools/project-configuration.ts";
import type { ScriptProperty } from "../../../../tools/scripts/read-properties.ts";
import { computeDefaultValuesForObject, getScriptKey, type ScriptAttachment } from "./tools.ts";

vi.mock("desktop-shell/page", () => import("../../../../../tests/support/file-shell.ts"));

/** [type and options, the script's default, what was saved, what is saved now] */
const cases: [configuration: object, defaultValue: unknown, saved: unknown, expected: unknown][] = [
	[{ type: "boolean" }, true, false, false],
	[{ type: "boolean" }, true, null, true],
	[{ type: "number", min: 1 }, undefined, undefined, 1],
	[{ type: "number", max: 5 }, undefined, undefined, 5],
	[{ type: "number" }, 7, 0, 0],
	[{ type: "string" }, "a", "", ""],
	[{ type: "vector2", min: 2 }, undefined, undefined, [2, 2]],
	[{ type: "vector3" }, [1, 2, 3], [9], [9, 2, 3]],
	[{ type: "color3" }, undefined, null, [1, 1, 1]],
	[{ type: "color4" }, [0, 0], undefined, [0, 0, 1, 1]],
	[{ type: "keymap" }, 32, undefined, 32],
	[{ type: "entity", entityType: "node" }, "any", undefined, null],
	[{ type: "texture" }, undefined, { name: "a.png" }, { name: "a.png" }],
	[{ type: "asset", assetType: "json" }, "any", "assets/a.json", "assets/a.json"],
	[{ type: "hologram" }, 1, "kept", "kept"],
	// The property was of another type when its value was saved.
	[{ type: "number" }, 2, "fast", 2],
	[{ type: "number", min: 1 }, "fast", [0, 0, 0], 1],
	[{ type: "vector2" }, undefined, 5, [0, 0]],
	[{ type: "asset", assetType: "json" }, undefined, { name: "a.png" }, null],
	[{ type: "texture" }, undefined, "assets/a.json", null],
	[{ type: "texture" }, undefined, [1, 1, 1], null],
];

test.each(cases)("%o, at first %o, with %o saved, is %o", (configuration, defaultValue, saved, expected) => {
	const values = saved === undefined ? undefined : { it: { type: "text", value: saved }, gone: { type: "number", value: 1 } };
	const script = { key: "a.ts", enabled: true, values } as ScriptAttachment;
	computeDefaultValuesForObject(script, [{ propertyKey: "it", configuration, defaultValue } as ScriptProperty]);
	expect(script.values!["it"]!.value).toEqual(expected);
	expect(Object.keys(script.values!)).toEqual(["it"]);
});

test("scripts are named by their place among the project's sources", () => {
	projectConfiguration.path = "/work/game/project.kvleditor";
	const paths = ["/work/game/src/player/a.ts", "/work/game/src/B.TSX", "/work/game/a.ts", "/work/game/src/a.png", "/work/game2/src/a.ts"];
	expect(paths.map(getScriptKey)).toEqual(["player/a.ts", "B.TSX", null, null, null]);
});
