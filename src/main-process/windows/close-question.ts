import { setTimeout } from "node:timers/promises";
import type { Shell, ShellWindow } from "desktop-shell/main";
import type { EditorWindowMessages, WindowMessages } from "../../tools/messages.ts";

const title = "Close window";
const message = "Are you sure you want to close the window?";

type Answer = boolean | null;

/** Pages with an open question, and the function that receives the answer. */
const asked = new WeakMap<ShellWindow, (answer: Answer) => void>();

/** True only when the user has answered "Yes". */
export async function showCloseEditorWindowsDialog(shell: Shell, window: ShellWindow): Promise<boolean> {
	const button = await shell.showMessageBox({
		kind: "question",
		title,
		message,
		buttons: ["Yes", "No"],
		cancelId: 1,
		askOtherwise: async () => ((await askPage(window, "editor:confirm-closing", title, message)) ? 0 : 1),
	});
	return button === 0;
}

/** The page hangs, so it can't say whether anything is unsaved. Without dialogs, it closes: else nobody could close it. */
export async function confirmLoss(shell: Shell, { title }: ShellWindow): Promise<boolean> {
	const button = await shell.showMessageBox({
		kind: "warning",
		title: "A window doesn't answer",
		message: `"${title}" doesn't answer. If you close it now, everything in it that isn't saved is lost.`,
		buttons: ["Close It", "Wait"],
		cancelId: 1,
		askOtherwise: async () => 0,
	});
	return button === 0;
}

type Questions = Pick<EditorWindowMessages & WindowMessages, "editor:confirm-closing" | "window:closing">;

function askPage<K extends keyof Questions>(window: ShellWindow, question: K, ...args: Questions[K]): Promise<Answer> {
	return new Promise((resolve) => {
		asked.set(window, resolve);
		// A crashed page has nothing left to lose; one that was reloaded has forgotten the question.
		void window.once("crashed").then(() => resolve(true));
		void window.once("loaded").then(() => resolve(false));
		window.send(question, ...args);
	});
}

export function answerClosing(window: ShellWindow, answer: Answer): void {
	asked.get(window)?.(answer);
}

/**
 * Windows that may have unsaved work. All others close without a question: a page that has failed to load must not keep its
 * window open.
 */
const keepers = new WeakSet<ShellWindow>();

export function noteKeepingWork(window: ShellWindow, keepsWork: boolean): void {
	if (keepsWork) {
		keepers.add(window);
	} else {
		keepers.delete(window);
	}
}

/** Milliseconds to wait until a page has received the question. It may be busy. */
const patience = 10_000;

const hearing = new WeakMap<ShellWindow, () => void>();

export function noteHearing(window: ShellWindow): void {
	hearing.get(window)?.();
}

const open = new WeakMap<ShellWindow, Promise<Answer | "silent">>();

/**
 * Whether the user lets the window close, after saving or discarding the work. Null when nothing is unsaved. "silent": the page hangs.
 * All who ask while the question is open get the same answer.
 */
export async function askAboutUnsavedWork(window: ShellWindow, isDecided = false): Promise<Answer | "silent"> {
	if (window.closed || !keepers.has(window)) {
		return null;
	}
	const answer = open.get(window) ?? ask(window, isDecided).finally(() => open.delete(window));
	open.set(window, answer);
	return answer;
}

async function ask(window: ShellWindow, isDecided: boolean): Promise<Answer | "silent"> {
	await window.focus();
	const answer = askPage(window, "window:closing", isDecided);
	const heard = new Promise<void>((resolve) => hearing.set(window, resolve));
	return (await Promise.race([answer, heard, waitForSilence(window)])) === "silent" ? "silent" : answer;
}

/** A page that hangs would otherwise keep its window open for ever. */
async function waitForSilence(window: ShellWindow): Promise<"silent"> {
	// It hears nothing while it shows a dialog of the system.
	while (window.isWaiting) {
		await setTimeout(200, undefined, { ref: false });
	}
	return setTimeout(patience, "silent", { ref: false });
}
