import type { Shell, ShellWindow } from "desktop-shell/main";
import type { EditorMenuOptions } from "../tools/messages.ts";
import type { Installation } from "./installation.ts";

/** All that the main process remembers; behaviour lives in the functions that take it. */
export interface Application {
	readonly shell: Shell;
	readonly installation: Installation;
	/** Folder of the built pages. */
	readonly pages: string;
	/** Project files that are open or opening, as they were given. */
	openedProjects: string[];
	/** Which of them each editor window shows; the user can open another one instead. */
	readonly shownProjects: WeakMap<ShellWindow, string>;
	/** In order of creation; a window leaves the list when its closing is confirmed. */
	editorWindows: ShellWindow[];
	dashboard: Promise<ShellWindow> | null;
	/** What the editor menu shows: the last that any editor window sent. */
	menuOptions: EditorMenuOptions;
	/** Settles when `PATH` holds all that the user's shell finds. */
	searchPath: Promise<void>;
	/** Set while the application quits: the last editor window then doesn't bring the dashboard back. */
	shouldAppQuit: boolean;
}

export function createApplication(shell: Shell, installation: Installation, pages: string): Application {
	return {
		shell,
		installation,
		pages,
		openedProjects: [],
		shownProjects: new WeakMap(),
		editorWindows: [],
		dashboard: null,
		menuOptions: { checked: [], hidden: [], add: [] },
		searchPath: Promise.resolve(),
		shouldAppQuit: false,
	};
}
