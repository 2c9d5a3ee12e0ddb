import { isValidElement, type ReactNode } from "react";

/** The text of elements, except for text that their components render. */
export function readElementText(node: ReactNode): string {
	if (typeof node === "string" || typeof node === "number") {
		return String(node);
	}
	if (Array.isArray(node)) {
		return node.map(readElementText).join("");
	}
	return isValidElement<{ children?: ReactNode }>(node) ? readElementText(node.props.children) : "";
}
