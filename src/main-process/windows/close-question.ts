import type { Shell, ShellWindow } from "desktop-shell/main";

const title = "Close window";
const message = "Are you sure you want to close the window?";

/** Pages that were asked, with who waits for the answer. */
const asked = new WeakMap<ShellWindow, (isConfirmed: boolean) => void>();

/** True only when the user answered "Yes". */
export async function showCloseEditorWindowsDialog(shell: Shell, window: ShellWindow): Promise<boolean> {
	const button = await shell.showMessageBox({
		kind: "question",
		title,
		message,
		buttons: ["Yes", "No"],
		cancelId: 1,
		askOtherwise: async () => ((await askInPage(window)) ? 0 : 1),
	});
	return button === 0;
}

function askInPage(window: ShellWindow): Promise<boolean> {
	return new Promise((resolve) => {
		asked.set(window, resolve);
		// A page that has died has nothing left to lose; one that was loaded again has forgotten the question.
		void window.once("crashed").then(() => resolve(true));
		void window.once("loaded").then(() => resolve(false));
		window.send("editor:confirm-closing", title, message);
	});
}

export function answerClosing(window: ShellWindow, isConfirmed: boolean): void {
	asked.get(window)?.(isConfirmed);
}
