/*
 * Drives a NumberEdit without rendering anything: each test builds a fresh object and field with
 * `edit`, types, drags or steps, then compares the object's value, the field's text and the shared
 * undo stack. Typing and dragging write to the object at once, while the undo entry and
 * `onFinishChange` wait for `commit` or `finishDrag`. The stored number stays apart from its text,
 * which may be rounded, in degrees or an expression. Since the undo stack is module state, it has
 * to be emptied before each test.
 */
import { beforeEach, expect, test, vi } from "vitest";
import { clearUndoRedo, redo, registerSimpleUndoRedo, stack, undo } from "../../tools/undoredo.ts";
import { NumberEdit, type NumberOptions } from "./number-edit.ts";

vi.mock("desktop-shell/page", () => ({ system: { beep: vi.fn() } }));

beforeEach(clearUndoRedo);

function edit(value: number | undefined, options: Partial<NumberOptions> = {}) {
	const light: { angle?: number } = { angle: value };
	const field = new NumberEdit({ object: light, property: "angle", ...options });
	// Types as a keyboard would, one prefix at a time, so "2 + 4" also passes through "2" and "2
	// +". An empty text makes no call at all.
	const typeOut = (text: string) => {
		for (let length = 1; length <= text.length; length++) {
			field.type(text.slice(0, length));
		}
	};
	// Moves are relative and add up: `drag(1, 2)` is three pixels. The drag stays open, so the
	// test itself ends it with `finishDrag` or `cancelDrag`.
	const drag = (...moves: number[]) => {
		field.startDrag(false);
		for (const pixels of moves) {
			field.dragBy(pixels);
		}
	};
	return { light, field, typeOut, drag };
}

test("an expression is written while it is typed and makes one undo entry", () => {
	const onChange = vi.fn();
	const onFinishChange = vi.fn();
	const { light, field, typeOut } = edit(1, { onChange, onFinishChange });
	typeOut("2 + 4");
	expect(light.angle).toBe(6);
	expect(stack).toHaveLength(0);
	field.commit();
	expect(field.text).toBe("2 + 4");
	// The old value is the 1 from before the typing, not the 2 that the first character stood for.
	expect(onFinishChange.mock.calls).toEqual([[6, 1]]);
	expect(stack).toHaveLength(1);
	undo();
	expect(light.angle).toBe(1);
	redo();
	expect(light.angle).toBe(6);
	expect(onChange).toHaveBeenLastCalledWith(6);
});

test("of a text that is no expression, the field keeps the number that counts", () => {
	const { light, field, typeOut } = edit(1);
	typeOut("2 500");
	field.commit();
	expect([light.angle, field.text, stack.length]).toEqual([2, "2", 1]);
});

test("a text that says more than a number is one edit of its own kind, without the number that stood in it", () => {
	const { light, field, typeOut } = edit(1, {
		// The returned function reads `light.angle` when it runs. Undo can lead back to 1 only if
		// the 30 written on the way has been taken back by then.
		readMore: (text) =>
			text.endsWith("°")
				? () => registerSimpleUndoRedo({ object: light, property: "angle", oldValue: light.angle, newValue: 0.5, executeRedo: true })
				: undefined,
	});
	typeOut("30°");
	field.commit();
	expect([light.angle, field.text, stack.length]).toEqual([0.5, "0.5", 1]);
	undo();
	expect(light.angle).toBe(1);
});

test("a drag starts at the value that the object has, after an expression too", () => {
	const { light, field, drag } = edit(1);
	field.type("2 + 4");
	field.commit();
	// Without a step, a pixel counts 0.01, so 100 pixels add 1. The start is the stored 6, though
	// the text still reads "2 + 4".
	drag(100);
	expect(light.angle).toBe(7);
	field.finishDrag();
	undo();
	expect(light.angle).toBe(6);
	drag(100);
	expect(light.angle).toBe(7);
});

// The bounds are in radians like the stored value, but the step is in degrees: 0.1 per pixel.
test("degrees are typed, dragged and bounded, radians stored", () => {
	const { light, field, drag } = edit(0, { asDegrees: true, min: 0, max: Math.PI, step: 0.1 });
	field.type("90");
	expect(light.angle).toBe(Math.PI / 2);
	field.type("200");
	expect([light.angle, field.isWarned]).toEqual([Math.PI / 2, true]);
	field.cancel();
	drag(5000);
	expect([light.angle, field.text, field.isWarned]).toEqual([Math.PI, "180.0", false]);
	// Pixels beyond the bound don't pile up: the 5000 would have reached 500 degrees, yet ten
	// pixels back give 179 at once.
	field.dragBy(-10);
	expect(field.text).toBe("179.0");
});

test.each([
	[{ asDegrees: true, min: 0, max: Math.PI }, "0 to 180"],
	[{ min: 1 }, "1 or more"],
	[{ max: 1 }, "1 or less"],
	[{}, "A number, such as 1.5 or 1/3"],
])("a rejected number is explained by the allowed range (%o)", (bounds, allowed) => {
	expect(edit(0.5, bounds).field.allowed).toBe(allowed);
});

// 4 radians are about 229 degrees. Without the move to 180 first, one pixel back would still lie
// above the bound. Undo restores the 4, although it is out of range.
test("a stored value outside the bounds is brought to the bound before a drag", () => {
	const { field, light, drag } = edit(4, { asDegrees: true, max: Math.PI, step: 1 });
	drag(-1);
	expect(field.text).toBe("179.00");
	field.finishDrag();
	undo();
	expect(light.angle).toBe(4);
});

test.each([10, 30, 45, 60, 90, 123.4])("%d degrees come back as they were typed", (degrees) => {
	expect(edit((degrees * Math.PI) / 180, { asDegrees: true }).field.text).toBe(String(degrees));
});

test("an angle that files or quaternions have changed by a last digit is shown as it was typed, and stays as it is stored", () => {
	const stored = (89.99999999999999 * Math.PI) / 180;
	const { light, field } = edit(stored, { asDegrees: true, max: stored });
	expect(field.text).toBe("90");
	field.type("91");
	// 90 degrees exceed `max` by a last digit, but this is the text shown for the stored value, so
	// it stands for that value and isn't refused.
	field.type("90");
	field.commit();
	expect([light.angle, stack.length]).toEqual([stored, 0]);
	expect(edit(0.1, { asDegrees: true }).field.text).toBe("5.72957795131");
});

test.each([
	["out of range", "15", "15", true],
	["no number", "2x".slice(1), "x", true],
	["cleared", "", "0.5", false],
])("leaving a refused text (%s) changes nothing", (_, text, shown, isWarned) => {
	const onFinishChange = vi.fn();
	const { light, field, typeOut } = edit(0.5, { max: 1, onFinishChange });
	// Writes an accepted 1 first, so that leaving with a refused text has something to take back:
	// the result must be the 0.5 from before.
	field.type("1");
	typeOut(text);
	// Needed for the empty text, for which `typeOut` does nothing.
	field.type(text);
	field.commit();
	expect(light.angle).toBe(0.5);
	expect([field.text, field.isWarned]).toEqual([shown, isWarned]);
	expect(stack).toHaveLength(0);
	expect(onFinishChange).not.toHaveBeenCalled();
});

// The step sets the distance per pixel and also how many decimals a drag shows. An undefined value
// starts at 0.
test.each([
	[1, "3.00"],
	[0.5, "1.5"],
	[0.25, "0.75"],
	[0.001, "0.003"],
	[undefined, "0.03"],
])("with step %s three pixels show %s", (step, text) => {
	const { field, drag } = edit(undefined, { step });
	drag(1, 2);
	expect(field.text).toBe(text);
	field.finishDrag();
	field.read();
	// Compared as numbers, because a text that is read anew may lack the zeros at the end: "3.00"
	// and "3" are equal here.
	expect(Number(field.text)).toBe(Number(text));
});

test("a drag keeps the digits that it doesn't show", () => {
	const { light, field, drag } = edit(0.123456);
	drag(5);
	field.finishDrag();
	expect(field.text).toBe("0.17");
	drag(5);
	field.finishDrag();
	// The second drag goes on from 0.173456, not from the 0.17 shown, which would give 0.22.
	expect(light.angle).toBeCloseTo(0.223456, 12);
	undo();
	expect(light.angle).toBeCloseTo(0.173456, 12);
	undo();
	expect(light.angle).toBe(0.123456);
});

// `toBe` allows no rounding error, so the way to degrees and back must not alter even the last
// digit of 1 / 3.
test.each([1, 0.1, 1 / 3, 0])("a drag that comes back to its start at %d registers nothing", (value) => {
	const { light, field, drag } = edit(value, { asDegrees: true });
	drag(3, -3);
	field.finishDrag();
	expect(light.angle).toBe(value);
	expect(stack).toHaveLength(0);
});

test("what a drag doesn't show counts for keys, and when the same text is typed again", () => {
	const { light, field, drag } = edit(0.123456);
	drag(5);
	field.finishDrag();
	field.type("0.1");
	field.type("0.17");
	expect(light.angle).toBeCloseTo(0.173456, 12);
	field.stepBy(1);
	expect(light.angle).toBeCloseTo(0.183456, 12);
});

test("a drag can be ten times as fast, and be taken back", () => {
	const { light, field } = edit(1, { step: 1 });
	field.startDrag(true);
	field.dragBy(2);
	// Two pixels of step 1, ten times as fast, add 20 to the 1.
	expect(light.angle).toBe(21);
	field.cancelDrag();
	expect([light.angle, field.text]).toEqual([1, "1"]);
	expect(stack).toHaveLength(0);
});

test("keys step without rounding and stop at the bounds", () => {
	const { light, field } = edit(0.1, { step: 0.1, max: 0.35 });
	field.stepBy(1);
	field.stepBy(1);
	// Plain addition of 0.1 three times gives 0.30000000000000004, which `toBe` would reject.
	expect([light.angle, field.text]).toEqual([0.3, "0.3"]);
	field.stepBy(1);
	field.commit();
	expect(light.angle).toBe(0.35);
	expect(stack).toHaveLength(1);
});

test("without undo everything else is the same", () => {
	const onFinishChange = vi.fn();
	const { drag, field } = edit(0, { noUndoRedo: true, onFinishChange });
	drag(1);
	field.finishDrag();
	field.commit();
	// The `commit` after `finishDrag` finds nothing left to finish, so there is one call.
	expect(onFinishChange.mock.calls).toEqual([[0.01, 0]]);
	expect(stack).toHaveLength(0);
});

test("an owner that makes a new record for each change doesn't disturb the typing", () => {
	const { field } = edit(1);
	field.type("2.");
	// The new object holds the 2 that "2." already stands for, so the point survives. A 7 differs
	// and replaces the text.
	field.adopt({ property: "angle", object: { angle: 2 } });
	expect(field.text).toBe("2.");
	field.adopt({ property: "angle", object: { angle: 7 } });
	expect(field.text).toBe("7");
});

// The share is in percent: 1 between 0 and 4 gives 25. An infinite bound counts as none.
test.each([
	[{ min: 0, max: 4 }, 25],
	[{ min: 0 }, undefined],
	[{ min: Number.NEGATIVE_INFINITY, max: Number.POSITIVE_INFINITY }, undefined],
])("only between two ends a number shows how far it is: %o", (bounds, filled) => {
	expect(edit(1, bounds).field.filled).toBe(filled);
});

test("a number that isn't known yet is an empty field, and a drag begins at 0", () => {
	const { drag, field } = edit(Number.NaN, { min: 0, max: 4 });
	expect([field.text, field.isEdited, field.filled]).toEqual(["", false, undefined]);
	// NaN is unequal to itself, so a bare comparison of old and new would register an edit here.
	field.commit();
	expect(stack).toHaveLength(0);
	drag(2);
	expect(field.text).toBe("0.02");
});
