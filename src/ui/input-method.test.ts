/*
 * Checks which key events give a control character while an input method is on, and which give
 * nothing.
 */
import { expect, test } from "vitest";
import { getControlBesideInputMethod } from "./input-method.ts";

const key = { type: "keydown", keyCode: 229, isComposing: false, ctrlKey: false, shiftKey: false, altKey: false, metaKey: false };

test.each([
	["Escape", {}, "\u001b"],
	["KeyC", { ctrlKey: true }, "\u0003"],
	["KeyZ", { ctrlKey: true }, "\u001a"],
	["KeyV", { ctrlKey: true }, undefined],
	["KeyC", {}, undefined],
	["KeyC", { ctrlKey: true, shiftKey: true }, undefined],
	["Escape", { isComposing: true }, undefined],
	["Escape", { type: "keyup" }, undefined],
	["Escape", { keyCode: 27 }, undefined],
])("beside an input method, %s with %j gives the program %j", (code, changes, control) => {
	expect(getControlBesideInputMethod({ ...key, code, ...changes })).toBe(control);
});
