/*
 * Opens project windows and decides whether they may close. A new window stays hidden behind the
 * splash screen until its page has loaded and is ready, or until the splash is closed, but it is
 * in `editorWindows` from its creation on. A request to close it first asks the page about unsaved
 * work, then the user if need be, and waits for a running save before the window leaves the list.
 */
import type { ShellWindow } from "desktop-shell/main";
import type { Application } from "../application.ts";
import { askAboutUnsavedWork, showCloseEditorWindowsDialog } from "./close-question.ts";
import { openDevToolsWhenDebugging } from "./debugging.ts";
import { reviveLostPages } from "./lost-pages.ts";
import { forgetSavesOfLostPages, waitForSave } from "./running-saves.ts";

export const splashSize = { width: 480, height: 320 };

/** Creates the window of a project behind a splash screen. Resolves once it is shown, or with null when its page has crashed before. */
export async function createEditorWindow(application: Application, isWebGPU: boolean): Promise<ShellWindow | null> {
	const { shell, pages, editorWindows } = application;
	// Not awaited, so that the editor window is prepared in the meantime. The promise is needed
	// twice more: to notice that the splash was closed, and to remove it.
	const splash = shell.createWindow({ kind: "splash", page: `${pages}/splash.html`, ...splashSize, centred: true });
	try {
		const area = await shell.workArea();
		const window = await shell.createWindow({
			kind: "editor",
			page: `${pages}/editor.html`,
			query: `isWebGPU=${isWebGPU}`,
			width: Math.round(area.width * 0.75),
			height: Math.round(area.height * 0.75),
			visible: false,
		});
		editorWindows.push(window);
		forgetSavesOfLostPages(window);
		window.on("closed", () => forgetWindow(application, window));
		window.onCloseRequest(() => confirmClosing(application, window));
		openDevToolsWhenDebugging(window);

		const started = Promise.all([window.once("loaded"), window.once("ready")]);
		// Without the splash screen, the user would see no sign of a window that is still hidden.
		const isImpatient = splash.then((window) => window.once("closed"));
		const lost = Promise.race([window.once("closed"), window.once("crashed")]);
		// A closed splash also ends the wait, and the window is then shown even if its page isn't
		// ready.
		if ((await Promise.race([started, isImpatient, lost.then(() => "lost")])) === "lost") {
			await window.destroy();
			return null;
		}
		// Only from here on does a crash lead to a reload. Before, it makes the caller get null,
		// and a reload would work on a window that is being destroyed.
		reviveLostPages(window);
		await window.show();
		await window.focus();
		return window;
	} finally {
		// Runs on every way out, also after an error, or the splash would stay on the screen.
		await (await splash).destroy();
	}
}

function forgetWindow({ editorWindows }: Application, window: ShellWindow): void {
	const index = editorWindows.indexOf(window);
	// A window that closes after a question is forgotten twice, by confirmClosing and by "closed".
	// The second time the index is -1, and splice would remove the last window of the list
	// instead.
	if (index >= 0) {
		editorWindows.splice(index, 1);
	}
}

async function isClosingWanted({ shell }: Application, window: ShellWindow): Promise<boolean> {
	const answer = await askAboutUnsavedWork(window);
	// A boolean is the user's own decision about unsaved work, so no second question follows. Null
	// and "silent" go on to the general one.
	if (typeof answer === "boolean") {
		return answer;
	}
	const isConfirmed = await showCloseEditorWindowsDialog(shell, window);
	// While that question was open, an agent may have built something.
	return isConfirmed && (answer === "silent" || (await askAboutUnsavedWork(window, true)) !== false);
}

async function confirmClosing(application: Application, window: ShellWindow): Promise<boolean> {
	await window.focus();
	if (!(await isClosingWanted(application, window))) {
		return false;
	}
	// Comes before the page's resources are ended, because the page may still be saving.
	await waitForSave(window);
	forgetWindow(application, window);
	window.endPageResources();
	return true;
}
