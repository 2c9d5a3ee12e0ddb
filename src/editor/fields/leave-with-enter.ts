import type { KeyboardEvent } from "react";

let pressedIn: EventTarget | undefined;

/**
 * For both key events of a one-line field: releasing Enter leaves it. Only where the key went down, though: that press may
 * have opened the popover in which the field stands.
 */
export function leaveWithEnter({ type, key, currentTarget }: KeyboardEvent<HTMLElement>): void {
	if (type === "keydown") {
		pressedIn = currentTarget;
	} else if (key === "Enter" && pressedIn === currentTarget) {
		currentTarget.blur();
	}
}
