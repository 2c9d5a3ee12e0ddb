import type { Shell, ShellWindow } from "desktop-shell/main";
import type { EditorMenuOptions } from "../tools/messages.ts";
import type { Installation } from "./installation.ts";

/** The state of the main process. Functions that take it contain the behaviour. */
export interface Application {
	readonly shell: Shell;
	readonly installation: Installation;
	/** Folder of the built pages. */
	readonly pages: string;
	/** Project files that are open or being opened, as they were given. */
	openedProjects: string[];
	/** The project file of each editor window. The user can open another one in the same window. */
	readonly shownProjects: WeakMap<ShellWindow, string>;
	/** In order of creation. A window is removed once the user has confirmed that it closes. */
	editorWindows: ShellWindow[];
	dashboard: Promise<ShellWindow> | null;
	/** The editor menu: the last one that any editor window has sent. */
	menuOptions: EditorMenuOptions;
	/** Settles when `PATH` contains everything that the user's shell adds to it. */
	searchPath: Promise<void>;
	/** Set while the application quits: closing the last editor window then doesn't show the dashboard again. */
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
