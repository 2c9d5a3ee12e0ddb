import { sendToMainProcess } from "./window-messages.ts";

let count = 0;

/** The window doesn't close until the returned function was called, so that nothing is lost that is still being written. */
export function noteWriting(): () => void {
	if (count++ === 0) {
		sendToMainProcess("main:saving", true);
	}
	return () => {
		if (--count === 0) {
			sendToMainProcess("main:saving", false);
		}
	};
}
