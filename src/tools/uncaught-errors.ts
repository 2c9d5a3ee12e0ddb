import { onProblemObservable } from "korvale";
import { isPlaying } from "./activity.ts";
import { consolePanel, onConsoleLineObservable } from "./console-lines.ts";
import { temporaryDirectoryName } from "./project.ts";
import { findCodeLocation, reasonOf } from "./reason.ts";

/** The browser only says that a panel was measured once more in the next frame. */
const isHarmless = (text: string) => text.startsWith("ResizeObserver loop");

/**
 * Tells what the engine reports, and errors that nobody catches: menus, keys, drops and plug-ins start work without waiting for it.
 * Those of a running game and of scripts, which are compiled into the project's own folder, are told elsewhere.
 */
export function tellUncaughtErrors(): () => void {
	let last = "";
	const tell = (error: unknown) => {
		const location = findCodeLocation(error);
		const text = location ? `A plugin has failed: ${reasonOf(error)} (${location})` : `Something has failed: ${reasonOf(error)}`;
		// The same may fail with each frame.
		if (text !== last && !isPlaying() && !location?.includes(`/${temporaryDirectoryName}/`)) {
			last = text;
			consolePanel.error(text);
		}
	};
	const listening = new AbortController();
	const { signal } = listening;
	window.addEventListener("error", ({ error, message }) => isHarmless(message) || tell(error ?? message), { signal });
	window.addEventListener("unhandledrejection", ({ reason }) => tell(reason), { signal });
	const problems = onProblemObservable.add((line) => onConsoleLineObservable.notify(line));
	return () => {
		listening.abort();
		onProblemObservable.remove(problems);
	};
}
