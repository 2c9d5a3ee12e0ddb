import { applicationMenu } from "./commands/application.ts";
import type { CommandItem, Menu } from "./commands/command-item.ts";
import { editMenu } from "./commands/edit.ts";
import { fileMenu } from "./commands/file.ts";
import { helpMenu } from "./commands/help.ts";
import { previewMenu } from "./commands/preview.ts";
import { viewsMenu } from "./commands/views.ts";
import { windowMenu } from "./commands/window.ts";

/*
 * The commands in the menus. The main process builds the native menu from them, and the windows their own menu bar; both handle
 * their keys. To add a command, put it into the file of its menu here, and what it does into editor/commands/. Commands that are
 * in no menu exist only there. Those of the "Add" menu come from the kinds of objects.
 */

const addMenu: Menu = { title: "Add", groups: [] };

export const menus: Menu[] = [applicationMenu, fileMenu, editMenu, previewMenu, addMenu, viewsMenu, windowMenu, helpMenu];

/** The one menu whose items the windows send to the main process. */
export const isAddMenu = (menu: Menu): boolean => menu === addMenu;

export const getMenuItems = (): CommandItem[] =>
	menus
		.flatMap((menu) => menu.groups.flat())
		.flatMap((line) => ("items" in line ? line.items : [line]))
		.filter((line) => "id" in line);
