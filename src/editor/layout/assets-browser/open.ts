import { FileInspectorObject } from "../../../tools/assets/file-inspector-object.ts";
import { execNodePty } from "../../../tools/node-pty.ts";
import type { Editor } from "../../main.tsx";

// What a double click can do with files of several kinds.

export function inspectFile(editor: Editor, path: string): void {
	editor.layout.inspector.setEditedObject(new FileInspectorObject(path));
}

/** The path is one argument, whatever its name holds: no shell reads it. Nobody waits for the program. */
export async function openInCode(_: Editor, path: string): Promise<void> {
	await execNodePty("", { file: "code", args: [path] });
}
