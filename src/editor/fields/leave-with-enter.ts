import type { KeyboardEvent } from "react";

let pressedIn: EventTarget | undefined;

/**
 * For both key events of a one-line field: releasing Enter leaves the field, but only if the key was also pressed there.
 * Otherwise the press may have opened the popover that contains the field.
 */
export function leaveWithEnter({ type, key, currentTarget, nativeEvent }: KeyboardEvent<HTMLElement>): void {
	if (type === "keydown") {
		// In Japanese or Chinese, Enter first ends the word that is being written.
		pressedIn = nativeEvent.isComposing ? undefined : currentTarget;
	} else if (key === "Enter" && pressedIn === currentTarget) {
		currentTarget.blur();
	}
}

/** Escape takes back what was typed. The window doesn't get the key as well, or it would deselect what is being edited. */
export function takesBack(event: KeyboardEvent<HTMLElement>): boolean {
	const isMeant = event.key === "Escape" && !event.nativeEvent.isComposing;
	if (isMeant) {
		event.preventDefault();
	}
	return isMeant;
}
