/** On Windows, all keys have this code while an input method for Chinese, Japanese or Korean is on. */
const inputMethodKey = 229;

type Key = Pick<KeyboardEvent, "type" | "keyCode" | "code" | "isComposing" | "ctrlKey" | "shiftKey" | "altKey" | "metaKey">;

/** The control character of a key that an input method gets but has no use for: Escape, or Ctrl with a letter. Ctrl+V pastes. */
export function getControlBesideInputMethod(event: Key): string | undefined {
	const { type, keyCode, code, isComposing, ctrlKey, shiftKey, altKey, metaKey } = event;
	if (type !== "keydown" || keyCode !== inputMethodKey || isComposing || shiftKey || altKey || metaKey) {
		return undefined;
	}
	if (!ctrlKey) {
		return code === "Escape" ? "\u001b" : undefined;
	}
	const letter = /^Key([A-UW-Z])$/.exec(code)?.[1];
	return letter && String.fromCharCode(letter.charCodeAt(0) - 64);
}
