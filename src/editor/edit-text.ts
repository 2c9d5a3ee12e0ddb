import { isDomTextInputFocused } from "../tools/dom.ts";

type TextCommand = "undo" | "redo" | "selectAll" | "paste";

/** The field whose text has changed last; sliders have none. By command, browsers take that back, whatever has the keyboard by now. */
let typedIn: EventTarget | null = null;
globalThis.window?.addEventListener("input", ({ target }) => isDomTextInputFocused() && (typedIn = target), true);

async function runInText(command: TextCommand) {
	if (command === "paste") {
		// Pages may not paste by command, but they may read and type.
		document.execCommand("insertText", false, await navigator.clipboard.readText());
	} else if (command === "selectAll" || typedIn === document.activeElement) {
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
