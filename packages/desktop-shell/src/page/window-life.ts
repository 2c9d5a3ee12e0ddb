import { bootstrap } from "./bootstrap.ts";
import { send } from "./link.ts";
import { listen } from "./native-globals.ts";
import { isTextInput } from "./text-input.ts";

/** Reports events to the main process that only the page can see. */
export function reportWindowLife(): void {
	const loaded = () => send("window.loaded");
	if (document.readyState === "complete") {
		loaded();
	} else {
		listen("load", loaded, { once: true });
	}
	listen("focus", () => send("window.focused"));
	if (document.hasFocus()) {
		send("window.focused");
	}
	const reportHidden = () => document.hidden && send("window.hidden");
	reportHidden();
	document.addEventListener("visibilitychange", reportHidden);
}

/** In a browser, links leave the page, and a right click offers to go back. An application's window should do neither. */
export function keepPage(): void {
	listen("click", (event) => {
		const link = event.composedPath().find((element) => element instanceof HTMLAnchorElement);
		if (link && !event.defaultPrevented && /^https?:$/.test(link.protocol) && link.origin !== location.origin) {
			event.preventDefault();
			send("system.openUrl", link.href);
		}
	});
	listen("contextmenu", (event) => {
		if (!isTextInput(event.composedPath()[0]) && getSelection()?.isCollapsed !== false) {
			event.preventDefault();
		}
	});
	// A file that is dropped outside of a drop target would replace the page.
	for (const type of ["dragover", "drop"] as const) {
		listen(type, (event) => event.preventDefault());
	}
}

/**
 * When the system closes the window, this makes the browser ask, and the main process answers for the user: the window stays open
 * until the application's own question is answered. A reload by the page itself isn't affected.
 */
export function guardClose(): void {
	let last: (Event & { navigationType?: string }) | undefined;
	(globalThis as { navigation?: EventTarget }).navigation?.addEventListener("navigate", (event) => {
		last = event;
	});
	listen("beforeunload", (event) => {
		// Others may have prevented it since, as for a game that is played in the page.
		const isReloading = last?.navigationType === "reload" && !last.defaultPrevented;
		if (bootstrap?.isOnDisplay && !isReloading) {
			event.preventDefault();
		}
	});
}
