/*
 * Typed wrappers around the shell's messages between a window and the main process. The name of a
 * message decides the types of its arguments and answer; sending returns nothing, while asking
 * gives a promise of the answer.
 */
import { messages } from "desktop-shell/page";
import { type EditorWindowName, type EditorWindows, editorWindowAddresses } from "./editor-windows.ts";
import type { MainProcessMessages, MainProcessRequests, WindowMessages } from "./messages.ts";

/** Answers what the main process sends to windows of any kind. Returns a function to stop. */
export function onWindowMessage<K extends keyof WindowMessages>(name: K, handler: (...args: WindowMessages[K]) => void): () => void {
	return messages.on(name, handler as (...args: never[]) => void);
}

export function sendToMainProcess<K extends keyof MainProcessMessages>(name: K, ...args: MainProcessMessages[K]): void {
	messages.send(name, ...args);
}

export function openEditorWindow<K extends EditorWindowName>(name: K, options: EditorWindows[K]): void {
	// The name is turned into the window's address here, and the options go along as a shallow
	// copy.
	sendToMainProcess("main:open-window", editorWindowAddresses[name], { ...options });
}

export function askMainProcess<K extends keyof MainProcessRequests>(
	name: K,
	...args: Parameters<MainProcessRequests[K]>
): Promise<ReturnType<MainProcessRequests[K]>> {
	return messages.request(name, ...args);
}
