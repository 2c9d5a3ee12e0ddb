import { messages } from "desktop-shell/page";

/**
 * Sends a request under a fresh id and resolves with the first answer to that id. Without an answer it waits on:
 * what the main process does may take as long as it likes.
 */
export function ipcSendAsyncWithMessageId<T>(request: string, ...args: unknown[]): Promise<T> {
	return messages.request<T>(request, ...args);
}
