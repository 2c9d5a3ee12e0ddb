import { sendToMainProcess } from "./window-messages.ts";

let count = 0;

/** The window closes only when the result was called, so that closing it costs nothing of what is being written. */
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
