/*
 * Turns the shared menu definitions into rows for the window's own menu bar, and collects command
 * states for the native menu. `getMenus` chooses the menus when it is called, but leaves the rows
 * to a callback, so that `getRows` can ask the commands for their state at that moment and take
 * the focused element into account. Both paths find the state in the same commands, by id.
 */
import type { CommandItem, Menu, MenuHeading, SubMenu } from "../../../tools/commands/command-item.ts";
import { isAddMenu, menus } from "../../../tools/commands.ts";
import { isTextInput } from "../../../tools/dom.ts";
import { describeKeys } from "../../../tools/keys.ts";
import type { EditorMenuOptions } from "../../../tools/messages.ts";
import type { MenuRow } from "../../../ui/menu-bar.tsx";
import { getAddGroups } from "../../commands/add.ts";
import { findCommand, getCommands, isCommandEnabled, runCommand } from "../../commands.ts";
import type { Editor } from "../../main.tsx";

/**
 * The menus of the window, for systems without native ones. Their items are computed when they open. Keys are only displayed
 * here; the native menu and `handleCommandKeys` handle them.
 */
export const getMenus = (editor: Editor): [title: string, getRows: (focused: Element | null) => MenuRow[]][] =>
	menus
		.filter((menu) => menu.only !== "native" && (isAddMenu(menu) || menu.groups.flat().some((line) => isShown(editor, line))))
		.map((menu) => [menu.title, (focused) => getRows(editor, menu, isTextInput(focused))]);

/**
 * Headings and submenus have no id and count as shown. So does a line whose command isn't found,
 * but `getRows` disables it.
 */
const isShown = (editor: Editor, line: CommandItem | SubMenu | MenuHeading): boolean =>
	!("id" in line) || (line.only !== "native" && !findCommand(line.id)?.isHidden?.(editor));

function getRows(editor: Editor, menu: Menu, isTyping: boolean): MenuRow[] {
	const makeRow = (line: Pick<CommandItem, "id" | "text"> | SubMenu | MenuHeading): MenuRow => {
		if ("heading" in line) {
			return { text: line.heading, isHeading: true };
		}
		if ("items" in line) {
			return { text: line.text, rows: line.items.filter((item) => isShown(editor, item)).map(makeRow) };
		}
		// What remains in `keys` after the other fields are taken out describes the shortcut,
		// unless the window has its own remark.
		const { id, text, window, ...keys }: CommandItem = line;
		const command = findCommand(id);
		return {
			text: window?.text ?? text,
			shortcut: window?.remark ?? describeKeys(keys),
			disabled: command?.isIdle?.(editor, isTyping) || !command || !isCommandEnabled(editor, command),
			disabledReason: command?.getDisabledReason?.(editor) ?? null,
			isChecked: command?.isChecked?.(editor),
			action: () => runCommand(editor, id),
		};
	};

	const groups = isAddMenu(menu)
		? getAddGroups().map(({ commands }) => commands)
		: menu.groups.map((group) => group.filter((line) => isShown(editor, line)));
	const filled = groups.filter(({ length }) => length > 0);
	// A null row parts the groups. Empty ones are dropped before, so groups of 2, 0 and 1 lines
	// give two rows, one null and one row.
	return filled.flatMap((group, index): MenuRow[] => [...(index > 0 ? [null] : []), ...group.map(makeRow)]);
}

/** The state of this window's commands for the native menu. */
export function getNativeMenuOptions(editor: Editor): EditorMenuOptions {
	// Commands without the test yield undefined and are left out.
	const idsOf = (test: "isChecked" | "isHidden") =>
		getCommands()
			.filter((command) => command[test]?.(editor))
			.map(({ id }) => id);
	return {
		checked: idsOf("isChecked"),
		hidden: idsOf("isHidden"),
		add: getAddGroups().map(({ commands }) => commands.map(({ id, text }) => ({ id, text }))),
	};
}
