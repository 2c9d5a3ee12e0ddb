import { isValidElement, type ReactNode } from "react";

/** The text that elements show, as far as it stands in them and not inside their components. */
export function readElementText(node: ReactNode): string {
	if (typeof node === "string" || typeof node === "number") {
		return String(node);
	}
	if (Array.isArray(node)) {
		return node.map(readElementText).join("");
	}
	return isValidElement<{ children?: ReactNode }>(node) ? readElementText(node.props.children) : "";
}
