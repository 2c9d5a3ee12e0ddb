import type { ShellWindow } from "desktop-shell/main";

/** With `DEBUG` set, every window but the splash opens its developer tools a second after it was created. */
export function openDevToolsWhenDebugging(window: ShellWindow): void {
	if (process.env.DEBUG) {
		setTimeout(() => {
			if (!window.closed) {
				window.openDevTools().catch(console.error);
			}
		}, 1000).unref();
	}
}
