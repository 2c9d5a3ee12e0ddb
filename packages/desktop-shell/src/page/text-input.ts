const withoutText = new Set(["button", "checkbox", "color", "file", "image", "radio", "range", "reset", "submit"]);

/** Something in which the user edits text. */
export function isTextInput(target: EventTarget | undefined): boolean {
	if (target instanceof HTMLInputElement) {
		return !withoutText.has(target.type);
	}
	return target instanceof HTMLTextAreaElement || (target instanceof HTMLElement && target.isContentEditable);
}
