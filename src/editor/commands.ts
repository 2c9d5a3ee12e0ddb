import type { LucideIcon } from "lucide-react";
import { isRenderingVideo } from "../tools/activity.ts";
import type { CommandItem } from "../tools/commands/command-item.ts";
import { getMenuItems } from "../tools/commands.ts";
import { isDomTextInputFocused } from "../tools/dom.ts";
import { arePressed, describeKeys, type Keys } from "../tools/keys.ts";
import { reasonOf } from "../tools/reason.ts";
import { getAddCommands } from "./commands/add.ts";
import type { Editor } from "./main.tsx";
import { areShortcutsPaused } from "./paused-shortcuts.ts";

/*
 * What the commands of the window do, by topic in the folder beside this file. Each file there exports `commands`: id → what
 * it does. The texts and keys of those that menus show stand in tools/commands/; all others say them here. Menus, palette and
 * keys find a command by its path in these tables, and nothing else names it.
 */
export interface Command extends Keys {
	/** Panels are reached now, not before: an error may have replaced one since the menu was made. */
	run(editor: Editor): unknown;
	isEnabled?(editor: Editor): boolean;
	/** Why it is off, where one can't see that. */
	getDisabledReason?(editor: Editor): string | null;
	/** The menu shows it as off, for want of anything to do. Its keys reach it all the same, and the text that is typed. */
	isIdle?(editor: Editor, isTyping: boolean): boolean;
	/** Gives the item a check mark. */
	isChecked?(editor: Editor): boolean;
	isHidden?(editor: Editor): boolean;
	/** For commands that no menu shows. */
	text?: string;
	/** Its keys belong to the text that is being typed, if there is one. */
	isSceneKey?: boolean;
	/** The group of the command palette that lists it. */
	palette?: "Commands" | "Scene";
	/** In the palette, in place of its group's. */
	icon?: LucideIcon;
}

// What adds objects stands with their kinds, and more kinds can come.
const topics = import.meta.glob<Record<string, Command>>(["./commands/*.ts", "!**/add.ts", "!**/*.test.ts"], {
	eager: true,
	import: "commands",
});

const commands = new Map<string, Command>();

export function registerCommands(more: Record<string, Command>): void {
	for (const [id, command] of Object.entries(more)) {
		commands.set(id, command);
	}
}

for (const topic of Object.values(topics)) {
	registerCommands(topic);
}

export type KnownCommand = Command & Pick<CommandItem, "id" | "text">;

/** All commands, with the texts and keys that the menus give them. */
export function getCommands(): KnownCommand[] {
	const items = new Map(getMenuItems().map((item) => [item.id, item]));
	return [...commands, ...Object.entries(getAddCommands())].map(([id, command]) => ({ text: id, ...items.get(id), ...command, id }));
}

export const findCommand = (id: string): Command | undefined => commands.get(id) ?? getAddCommands()[id];

/** As menus show them. */
export function getCommandKeys(id: string): string | undefined {
	const command = getCommands().find((command) => command.id === id);
	return command && describeKeys(command);
}

/** One that can't tell is off, and takes nothing else with it. */
export function isCommandEnabled(editor: Editor, command: Command): boolean {
	try {
		return command.isEnabled?.(editor) ?? true;
	} catch (error) {
		editor.layout.console.error(`A command can't tell whether it may run, so it is off: ${reasonOf(error)}`);
		return false;
	}
}

/** Menus of the system reach here whatever lies over the window. */
export function runCommand(editor: Editor, id: string): void {
	const command = findCommand(id);
	if (command && !isRenderingVideo() && isCommandEnabled(editor, command)) {
		void command.run(editor);
	}
}

/** Runs the command of the keys that are pressed. Those that the native menu binds come from there. */
export function handleCommandKeys(editor: Editor, event: KeyboardEvent): void {
	const inMenus = new Set(getMenuItems().map(({ id }) => id));
	const command = getCommands().find((command) => (command.isSceneKey || !inMenus.has(command.id)) && arePressed(command, event));
	if (!command || areShortcutsPaused() || (command.isSceneKey && isDomTextInputFocused()) || !isCommandEnabled(editor, command)) {
		return;
	}
	event.preventDefault();
	void command.run(editor);
}
