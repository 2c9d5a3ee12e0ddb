import { system } from "desktop-shell/page";
import { openInCode } from "../tools/process.ts";
import type { EditorWindow } from "./editor-window.ts";
import { tellFailure } from "./tell-failure.ts";

/** Shows a file or folder in the user's code editor, or else in the file manager. */
export async function openInCodeEditor(editor: EditorWindow, path: string): Promise<void> {
	try {
		await openInCode(path);
	} catch (error) {
		tellFailure(editor, error, "Visual Studio Code could not be opened: ");
		system.showItem(path);
	}
}
