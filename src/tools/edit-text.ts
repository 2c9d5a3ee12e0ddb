import { isDomTextInputFocused } from "./dom.ts";

type TextCommand = "undo" | "redo" | "selectAll" | "copy" | "paste";

async function runInText(command: TextCommand) {
	if (command === "paste") {
		// Pages may not paste by command, but they may read and type.
		document.execCommand("insertText", false, await navigator.clipboard.readText());
	} else {
		document.execCommand(command);
	}
}

/** What an item of the "Edit" menu does: it belongs to the text being typed, if there is one, else to the scene. */
export function editText(command: TextCommand, otherwise: () => void): void {
	if (isDomTextInputFocused()) {
		void runInText(command).catch(() => {}); // the user refused the clipboard
	} else {
		otherwise();
	}
}
