import { isDomTextInputFocused } from "../../tools/dom.ts";
import { arePressed, describeKeys, type Keys } from "../../tools/keys.ts";
import type { MenuRow } from "../../ui/menu-bar.tsx";
import type { MenuEntry } from "../../ui/menu-groups.tsx";
import { areShortcutsPaused } from "../paused-shortcuts.ts";

/** What the user can do in the window of an asset. Its menus show it with its keys. */
export interface WindowCommand extends Keys {
	text: string;
	run(): unknown;
	isEnabled?(): boolean;
	/** The menu shows it as disabled because there is nothing to do. Its keys still work. */
	isIdle?(isTyping: boolean): boolean;
	/** Gives the item a check mark. */
	isChecked?(): boolean;
	/** While the user types, its keys belong to the text. */
	isSceneKey?: boolean;
	/** The browser handles these keys itself and sends an event, which the editor listens to. */
	isEvent?: boolean;
	/** In the native menu, for systems that have one. */
	id?: string;
}

/** Groups are divided by separators. */
export type WindowMenu = [title: string, groups: WindowCommand[][]];

const isEnabled = (command: WindowCommand) => command.isEnabled?.() ?? true;

export const toMenuRows = (groups: WindowCommand[][], isTyping: boolean): MenuRow[] =>
	groups.flatMap((group, index): MenuRow[] => [
		...(index > 0 ? [null] : []),
		...group.map((command) => ({
			text: command.text,
			shortcut: describeKeys(command),
			disabled: !isEnabled(command) || command.isIdle?.(isTyping),
			isChecked: command.isChecked?.(),
			action: () => command.run(),
		})),
	]);

/** For context menus. */
export const toMenuEntries = (groups: WindowCommand[][]): MenuEntry[][] =>
	groups.map((group) =>
		group.map((command) => ({
			text: command.text,
			shortcut: describeKeys(command),
			isDisabled: !isEnabled(command),
			run: () => command.run(),
		})),
	);

/** Runs the command of the keys that are pressed. */
export function handleWindowKeys(commands: WindowCommand[], event: KeyboardEvent): void {
	const command = commands.find((command) => !command.isEvent && arePressed(command, event));
	// Sliders and lists need the arrow keys themselves.
	if (!command || event.defaultPrevented || areShortcutsPaused() || (command.isSceneKey && isDomTextInputFocused())) {
		return;
	}
	event.preventDefault();
	if (isEnabled(command)) {
		void command.run();
	}
}
