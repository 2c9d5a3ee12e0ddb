import { isDomTextInputFocused } from "../tools/dom.ts";

type TextCommand = "undo" | "redo" | "selectAll" | "paste";

/** The text field that was edited last (sliders have no text). The browser's undo command applies to it, wherever the focus is by now. */
let typedIn: EventTarget | null = null;
globalThis.window?.addEventListener("input", ({ target }) => isDomTextInputFocused() && (typedIn = target), true);

async function runInText(command: TextCommand) {
	if (command === "paste") {
		// Pages can't trigger a paste, but they can read the clipboard and insert text.
		document.execCommand("insertText", false, await navigator.clipboard.readText());
	} else if (command === "selectAll" || typedIn === document.activeElement) {
		document.execCommand(command);
	}
}

/** Runs an item of the "Edit" menu: on the text that is being typed, if there is one, or else on the scene. */
export function editText(command: TextCommand, otherwise: () => void): void {
	if (isDomTextInputFocused()) {
		void runInText(command).catch(() => {}); // the user refused the clipboard
	} else {
		otherwise();
	}
}
