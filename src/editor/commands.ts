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
 * What the window's commands do, grouped by topic in the folder beside this file. Each file there exports `commands`: id → what
 * it does. Commands in the menus have their text and keys in tools/commands/; all others define them here. Menus, palette and
 * keys look commands up in these tables.
 */
export interface Command extends Keys {
	/** Access panels through `editor` only in here: one may have been replaced after an error since the menu was built. */
	run(editor: Editor): unknown;
	isEnabled?(editor: Editor): boolean;
	/** Why it is disabled, where that isn't obvious. */
	getDisabledReason?(editor: Editor): string | null;
	/** The menu shows it as disabled because there is nothing to do. Its keys still work, for instance in the text that is being typed. */
	isIdle?(editor: Editor, isTyping: boolean): boolean;
	/** Gives the item a check mark. */
	isChecked?(editor: Editor): boolean;
	isHidden?(editor: Editor): boolean;
	/** For commands that no menu shows. */
	text?: string;
	/** While the user types, its keys belong to the text. */
	isSceneKey?: boolean;
	/** The group of the command palette that lists it. */
	palette?: "Commands" | "Scene";
	/** In the palette, in place of its group's. */
	icon?: LucideIcon;
}

// Commands that add objects are defined by the kinds of these objects, including those of plug-ins.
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

/** If that fails, only this command is disabled. */
export function isCommandEnabled(editor: Editor, command: Command): boolean {
	try {
		return command.isEnabled?.(editor) ?? true;
	} catch (error) {
		editor.layout.console.error(`A command is disabled, because its state can't be determined: ${reasonOf(error)}`);
		return false;
	}
}

/** The system's own menu can reach this even while a dialog covers the window. */
export function runCommand(editor: Editor, id: string): void {
	const command = findCommand(id);
	if (command && !isRenderingVideo() && isCommandEnabled(editor, command)) {
		void command.run(editor);
	}
}

/** Runs the command for the pressed keys. Keys of the native menu are handled by the main process. */
export function handleCommandKeys(editor: Editor, event: KeyboardEvent): void {
	const inMenus = new Set(getMenuItems().map(({ id }) => id));
	const command = getCommands().find((command) => (command.isSceneKey || !inMenus.has(command.id)) && arePressed(command, event));
	if (!command || areShortcutsPaused() || (command.isSceneKey && isDomTextInputFocused()) || !isCommandEnabled(editor, command)) {
		return;
	}
	event.preventDefault();
	void command.run(editor);
}
