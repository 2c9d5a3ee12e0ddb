const focusableTags = new Set(["input", "select", "button", "textarea"]);

export function isDomElementFocusable(element: Element | null | undefined): boolean {
	return element ? focusableTags.has(element.tagName.toLowerCase()) : false;
}

/** Inputs that hold no text: their keys don't clash with the editor's. */
const textlessInputs = new Set(["button", "checkbox", "color", "file", "image", "radio", "range", "reset", "submit"]);

/** While such an element has the focus, keys type text. */
export function isTextInput(element: Element | null): boolean {
	const { localName = "", readOnly, disabled, type = "", isContentEditable } = (element ?? {}) as Partial<HTMLInputElement>;
	if (["input", "textarea"].includes(localName)) {
		return !readOnly && !disabled && !textlessInputs.has(type);
	}
	return isContentEditable === true;
}

/** Whether the user is typing: keys such as Delete, Ctrl+Z or the camera's then belong to the text. */
export function isDomTextInputFocused(): boolean {
	const { activeElement } = document;
	// A game has a page of its own.
	return isTextInput((activeElement as HTMLIFrameElement | null)?.contentDocument?.activeElement ?? activeElement);
}

/** Commits the text in the focused field as if the user had left it. The focus stays there. */
export function commitTypedText(): void {
	const field = document.activeElement;
	if (!isDomTextInputFocused() || !(field instanceof HTMLElement)) {
		return;
	}
	const { selectionStart = null, selectionEnd = null } = field as Partial<HTMLInputElement>; // some kinds have no caret
	field.blur();
	field.focus();
	if (selectionStart !== null) {
		(field as HTMLInputElement).setSelectionRange(selectionStart, selectionEnd);
	}
}
