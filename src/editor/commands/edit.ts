import { system } from "desktop-shell/page";
import { getNextStep, redo, type StepDirection, undo } from "../../tools/undoredo.ts";
import type { Command } from "../commands.ts";
import { editText } from "../edit-text.ts";
import { removeNodes } from "../edits/remove.ts";
import { isSceneInScope, isStepRefused, isUndoInScope, selectAll } from "../keyboard-scope.ts";

/** Someone who works in a tab with a file of its own doesn't mean earlier edits of the scene. */
function hasStep(direction: StepDirection): boolean {
	const step = getNextStep(direction);
	return step !== undefined && isUndoInScope(step);
}

function takeStep(direction: StepDirection): void {
	if (isStepRefused(direction)) {
		return;
	}
	if (hasStep(direction)) {
		direction === "undo" ? undo() : redo();
	} else {
		system.beep();
	}
}

/** Text fields have an undo history of their own, which only the browser knows. */
const hasNoStep = (direction: StepDirection) => (_: unknown, isTyping: boolean) => !isTyping && !hasStep(direction);

export const commands: Record<string, Command> = {
	undo: { isIdle: hasNoStep("undo"), run: () => editText("undo", () => takeStep("undo")) },
	redo: { isIdle: hasNoStep("redo"), run: () => editText("redo", () => takeStep("redo")) },
	"select-all": { run: () => editText("selectAll", selectAll) },
	// The focused element gets the event, just as with the keys.
	copy: { run: () => document.execCommand("copy") },
	paste: { run: () => editText("paste", () => document.dispatchEvent(new ClipboardEvent("paste"))) },
	cut: {
		text: "Cut",
		keys: "CommandOrControl+X",
		isSceneKey: true,
		isEnabled: isSceneInScope,
		run: ({ layout }) => layout.graph.cutSelectedNodes(),
	},
	"edit-project": { run: (editor) => editor.setState({ editProject: true }) },
	"edit-preferences": { run: (editor) => editor.setState({ editPreferences: true }) },
	"remove-selection": {
		text: "Remove",
		keys: "Delete",
		isSceneKey: true,
		isEnabled: ({ layout }) => layout.graph.getSelectedNodes().length > 0,
		run: removeNodes,
	},
};
