import { isValidElement, type ReactNode } from "react";

/** The plain text of a console message: its texts and numbers in reading order, attributes left out. */
export function getMessageText(message: ReactNode): string {
	if (typeof message === "string" || typeof message === "number") {
		return String(message);
	}
	if (Array.isArray(message)) {
		return message.map(getMessageText).join("");
	}
	if (isValidElement<{ children?: ReactNode }>(message)) {
		return getMessageText(message.props.children);
	}
	return "";
}
