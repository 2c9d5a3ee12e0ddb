import { system } from "desktop-shell/page";
import { execNodePty } from "../tools/node-pty.ts";
import type { EditorWindow } from "./editor-window.ts";
import { tellFailure } from "./tell-failure.ts";

const notFound = 127;

/**
 * Shows a file or folder in the user's code editor, or else in the file manager. The path is one argument, whatever its name
 * holds: no shell reads it.
 */
export async function openInCodeEditor(editor: EditorWindow, path: string): Promise<void> {
	try {
		const terminal = await execNodePty("", { file: "code", args: [path] });
		const status = await terminal.wait();
		if (status !== 0) {
			throw new Error(status === notFound ? 'install it together with its command "code".' : `"code" ended with status ${status}.`);
		}
	} catch (error) {
		tellFailure(editor, error, "Visual Studio Code could not be opened: ");
		system.showItem(path);
	}
}
