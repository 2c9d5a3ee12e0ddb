const withoutText = new Set(["button", "checkbox", "color", "file", "image", "radio", "range", "reset", "submit"]);

/** Something in which the user edits text, also in a frame, where `instanceof` doesn't recognize elements. */
export function isTextInput(target: EventTarget | undefined): boolean {
	const { localName, type = "", isContentEditable } = (target ?? {}) as Partial<HTMLInputElement>;
	return localName === "input" ? !withoutText.has(type) : localName === "textarea" || isContentEditable === true;
}
