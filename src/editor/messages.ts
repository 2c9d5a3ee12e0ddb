import { messages } from "desktop-shell/page";
import type { EditorWindowMessages } from "../tools/messages.ts";

export { sendToMainProcess } from "../tools/window-messages.ts";

/** Answers a command that the main process sends to this window. Returns a function to stop. */
export function onEditorMessage<K extends keyof EditorWindowMessages>(
	name: K,
	handler: (...args: EditorWindowMessages[K]) => void,
): () => void {
	return messages.on(name, handler as unknown as (...args: never[]) => void);
}
