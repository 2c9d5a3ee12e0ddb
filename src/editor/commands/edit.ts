import { editText } from "../../tools/edit-text.ts";
import { redo, undo } from "../../tools/undoredo.ts";
import type { Command } from "../commands.ts";
import { removeNodes } from "../edits/remove.ts";

export const commands: Record<string, Command> = {
	undo: { run: () => editText("undo", undo) },
	// Whoever still holds Shift from the last click means the same. macOS has these keys for Redo.
	"undo-with-shift": { text: "Undo", keys: "CommandOrControl+Shift+Z", macKeys: "", isSceneKey: true, run: () => editText("undo", undo) },
	redo: { run: () => editText("redo", redo) },
	"select-all": { run: () => editText("selectAll", () => document.execCommand("selectAll")) },
	copy: { run: ({ layout }) => editText("copy", () => layout.graph.copySelectedNodes()) },
	paste: { run: ({ layout }) => editText("paste", () => layout.graph.pasteSelectedNodes()) },
	cut: { text: "Cut", keys: "CommandOrControl+X", isSceneKey: true, run: ({ layout }) => layout.graph.cutSelectedNodes() },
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
