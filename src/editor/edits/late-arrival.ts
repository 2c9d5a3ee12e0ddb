import { isDomTextInputFocused } from "../../tools/dom.ts";
import type { EditorWindow } from "../editor-window.ts";
import { isPointerPressed } from "../paused-shortcuts.ts";

/** Whether the user still waits for what arrives now, and hasn't begun anything else. */
export type LateArrival = () => boolean;

/** For what the user drops and what must load first. Call it before the wait, and pass the result to `createObjects`. */
export function expectArrival({ layout: { graph } }: EditorWindow): LateArrival {
	const readSelection = () => graph.getSelectedNodes().map(({ nodeData }) => nodeData);
	const selected = readSelection();
	return () => {
		const now = readSelection();
		const isSame = now.length === selected.length && now.every((object, index) => object === selected[index]);
		return isSame && !isPointerPressed() && !isDomTextInputFocused();
	};
}
