/** The fields of a keyboard event that identify its key. */
export interface KeyDescription {
	key: string;
	code: string;
	keyCode: number;
}

const describe = (key: string, code: string, keyCode: number): KeyDescription => ({ key, code, keyCode });
const control = describe("Control", "ControlLeft", 17);
const space = describe(" ", "Space", 32);

/** By their names in lower case. */
const namedKeys = new Map([
	["space", space],
	[" ", space],
	["shift", describe("Shift", "ShiftLeft", 16)],
	["control", control],
	["ctrl", control],
	["alt", describe("Alt", "AltLeft", 18)],
	["enter", describe("Enter", "Enter", 13)],
	["escape", describe("Escape", "Escape", 27)],
	["tab", describe("Tab", "Tab", 9)],
	["backspace", describe("Backspace", "Backspace", 8)],
	["arrowleft", describe("ArrowLeft", "ArrowLeft", 37)],
	["arrowup", describe("ArrowUp", "ArrowUp", 38)],
	["arrowright", describe("ArrowRight", "ArrowRight", 39)],
	["arrowdown", describe("ArrowDown", "ArrowDown", 40)],
]);

/** The key that an agent names: by its character, or by one of a few names. */
export function getKeyDescription(name: unknown): KeyDescription {
	const text = String(name);
	const named = namedKeys.get(text.toLowerCase());
	if (named) {
		return named;
	}
	if (text.length !== 1) {
		throw new Error(
			`Unknown key "${text}". Use a character ("w", "1"), or one of: Space, Shift, Control, Alt, Enter, Escape, Tab, Backspace, ArrowLeft, ArrowUp, ArrowRight, ArrowDown.`,
		);
	}
	const upper = text.toUpperCase();
	const keyCode = upper.charCodeAt(0);
	if (/^[A-Z]$/.test(upper)) {
		return describe(text.toLowerCase(), `Key${upper}`, keyCode);
	}
	return describe(text, /^\d$/.test(text) ? `Digit${text}` : "", keyCode);
}
