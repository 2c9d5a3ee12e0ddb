import { setTimeout } from "../../../../../tools/load-time-timers.ts";
import { isEditorSetting } from "../../../../../tools/local-storage.ts";
import { type Callable, isCalledByGame, replace, replaceAccessor, type Sandbox } from "./replace.ts";

// What a game does to its window, which is the editor's here, with the user's unsaved work.

/**
 * In many games, "Play again" reloads the page and "Quit" closes it. The editor itself does neither during a game. So nobody asks
 * who calls: links, forms and handlers in HTML text have no code of the game in their call stacks.
 */
export function keepWindow(sandbox: Sandbox) {
	const { editor, control, restore } = sandbox;
	const listening = new AbortController();
	restore.push(() => listening.abort());
	let isLeaving = false;
	const leave = (go: () => void) => {
		if (!isLeaving) {
			isLeaving = true;
			// As in a page of its own, the script goes on to its end first.
			setTimeout(() => !listening.signal.aborted && go());
		}
	};
	const { navigation } = globalThis as unknown as { navigation: EventTarget }; // its type comes only with extra declarations
	navigation.addEventListener(
		"navigate",
		(event) => {
			const { navigationType, destination, downloadRequest } = event as NavigateEvent;
			if (destination.sameDocument || downloadRequest !== null) {
				return;
			}
			event.preventDefault();
			if (navigationType === "reload") {
				leave(control.restart);
			} else {
				editor.layout.console.warn(`The game tried to open ${destination.url}. It can't leave its page while it runs in the editor.`);
			}
		},
		{ signal: listening.signal },
	);
	replace(sandbox, globalThis, "close", () => () => leave(control.stop));
}

interface NavigateEvent extends Event {
	navigationType: string;
	destination: { url: string; sameDocument: boolean };
	/** The name for the file; null if the page itself would change. */
	downloadRequest: string | null;
}

/** A first-person game hides the pointer. */
export function keepLook({ editor, restore }: Sandbox) {
	const { documentElement, body } = document;
	const canvas = editor.layout.preview.engine?.getRenderingCanvas();
	const styles = [documentElement, body, ...(canvas ? [canvas] : [])].map(({ style }) => ({ style, before: style.cssText }));
	restore.push(() => {
		// Menus and dialogs of the editor switch this off for as long as they are open.
		const { pointerEvents } = body.style;
		for (const { style, before } of styles) {
			style.cssText = before;
		}
		body.style.pointerEvents = pointerEvents;
	});
}

/** The window's title says which project it shows, and whether all is saved. */
export function keepTitle(sandbox: Sandbox) {
	replaceAccessor(sandbox, Document, "title", ({ set }) => ({
		set(text) {
			if (!isCalledByGame(sandbox)) {
				set.call(this, text);
			}
		},
	}));
}

/** A game that forgets its saves would forget the editor's settings and projects, too. */
export function keepStorage(sandbox: Sandbox) {
	replace(
		sandbox,
		Storage.prototype,
		"clear",
		(original: Callable) =>
			function (this: unknown) {
				if (!isCalledByGame(sandbox)) {
					return original.call(this);
				}
				const storage = this as Storage;
				for (const key of Object.keys(storage).filter((key) => !isEditorSetting(key))) {
					storage.removeItem(key);
				}
				return undefined;
			},
	);
}
