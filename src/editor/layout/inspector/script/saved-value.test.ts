/*
 * These tests check that edits through `SavedValue` touch only the record of their own property,
 * and that going back to the first value restores the script's data exactly, also when another
 * script took its place in between.
 */
import { expect, onTestFinished, test, vi } from "vitest";
import { projectConfiguration } from "../../../../tools/project-configuration.ts";
import type { ScriptProperty } from "../../../../tools/scripts/read-properties.ts";
import { registerSimpleUndoRedo, undo } from "../../../../tools/undoredo.ts";
import { replaceScript } from "./attach.ts";
import { SavedValue } from "./saved-value.ts";
import type { ScriptAttachment } from "./tools.ts";

vi.mock("desktop-shell/page", () => import("../../../../../tests/support/file-shell.ts"));

const number = (propertyKey: string, defaultValue: number) =>
	({ propertyKey, defaultValue, configuration: { type: "number" } }) as ScriptProperty;

test("an edit stores its own value and leaves the others, and its undo leaves nothing", () => {
	const script: ScriptAttachment = { key: "fan.ts", enabled: true, values: { speed: { type: "number", value: 7 } } };
	const before = structuredClone(script);
	// The speed has moved to a class that is only half written.
	const [velocity, weight] = [number("velocity", 1), number("weight", Number.NaN)].map((property) => new SavedValue(script, property));
	// Reading gives the defaults and must not write them to the script.
	expect([velocity!.value, weight!.value]).toEqual([1, Number.NaN]);
	expect(script).toEqual(before);

	weight!.value = 6;
	expect(script.values).toEqual({ speed: { type: "number", value: 7 }, weight: { type: "number", value: 6 } });
	velocity!.value = 2;
	// NaN isn't equal to itself, but the setter compares JSON, where both sides are "null". So
	// this counts as the value before, and the record is removed.
	weight!.value = Number.NaN;
	velocity!.value = 1;
	expect(script).toEqual(before);
	// A new `SavedValue` for the same script still compares with the values before the first edit,
	// where the speed was 7. So the default 1 is stored as a real edit, and 7 brings back the
	// first record.
	const speed = new SavedValue(script, number("speed", 1));
	speed.value = 1;
	expect(script.values).toEqual({ speed: { type: "number", value: 1 } });
	speed.value = 7;
	expect(script).toEqual(before);
});

test("a script that comes back after another one has the values that it had", () => {
	const script: ScriptAttachment = { key: "fan.ts", enabled: true };
	const record = (value: number) => {
		// Each edit has its own `SavedValue`, so the undo steps hold different objects that write
		// to the same script.
		const saved = new SavedValue(script, number("speed", 1));
		registerSimpleUndoRedo({ object: saved, property: "value", oldValue: saved.value, newValue: value, executeRedo: true });
	};
	projectConfiguration.path = "/game/project.kvleditor";
	onTestFinished(() => {
		// The configuration is shared by the whole module, so the path must not stay set after the
		// test.
		projectConfiguration.path = null;
	});
	record(7);
	const edited = structuredClone(script);
	replaceScript({ metadata: { scripts: [script] } } as never, script, "/game/src/wing.ts"); // all that it reads of an object
	expect(script.key).toBe("wing.ts");
	record(9);
	// The first undo takes back the 9 and the second the replacement, which brings back the 7. The
	// third below removes that too.
	undo();
	undo();
	expect(script).toEqual(edited);
	undo();
	expect(script).toEqual({ key: "fan.ts", enabled: true });
});
