import { execNodePty } from "../tools/node-pty.ts";
import { reasonOf } from "../tools/reason.ts";
import type { EditorWindow } from "./editor-window.ts";

/** Shows a file or folder in the user's code editor. The path is one argument, whatever its name holds: no shell reads it. */
export async function openInCodeEditor({ layout }: EditorWindow, path: string): Promise<void> {
	try {
		const terminal = await execNodePty("", { file: "code", args: [path] });
		const status = await terminal.wait();
		if (status !== 0) {
			throw new Error(`the program "code" ended with status ${status}`);
		}
	} catch (error) {
		layout.console.error(`Visual Studio Code could not be opened: ${reasonOf(error)}`);
	}
}
