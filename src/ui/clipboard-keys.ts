type Key = Pick<KeyboardEvent, "code" | "ctrlKey" | "shiftKey" | "altKey">;

/**
 * What a key in a terminal does with the clipboard. On Windows, all terminals copy selected text with Ctrl+C, and paste with Ctrl+V.
 * Elsewhere, both keys are for programs: coding agents take pictures by Ctrl+V. The browser pastes itself.
 */
export function getClipboardUse(
	{ code, ctrlKey, shiftKey, altKey }: Key,
	isOnWindows: boolean,
	hasSelection: boolean,
): "copy" | "paste" | undefined {
	if (!ctrlKey || altKey) {
		return undefined;
	}
	if (code === "KeyC" && (shiftKey || (isOnWindows && hasSelection))) {
		return "copy";
	}
	return code === "KeyV" && isOnWindows && !shiftKey ? "paste" : undefined;
}
