import { expect, test, vi } from "vitest";
import type { ScriptProperty } from "../../../../tools/scripts/read-properties.ts";
import { SavedValue } from "./saved-value.ts";
import type { ScriptAttachment } from "./tools.ts";

vi.mock("desktop-shell/page", () => import("../../../../../tests/support/file-shell.ts"));

const number = (propertyKey: string, defaultValue: number) =>
	({ propertyKey, defaultValue, configuration: { type: "number" } }) as ScriptProperty;

test("a value whose property has another name on this branch goes with an edit, and comes back with its undo", () => {
	const script: ScriptAttachment = { key: "fan.ts", enabled: true, values: { speed: { type: "number", value: 7 } } };
	const before = structuredClone(script);
	const properties = [number("velocity", 1), number("weight", 5)];
	const [velocity, weight] = properties.map((property) => new SavedValue(script, property, properties));
	expect([velocity!.value, weight!.value]).toEqual([1, 5]);
	expect(script).toEqual(before);

	velocity!.value = 2;
	weight!.value = 6;
	expect(script.values).toEqual({ velocity: { type: "number", value: 2 }, weight: { type: "number", value: 6 } });
	weight!.value = 5;
	velocity!.value = 1;
	expect(script).toEqual(before);
});
