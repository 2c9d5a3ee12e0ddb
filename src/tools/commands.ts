import { applicationMenu } from "./commands/application.ts";
import type { CommandItem, Menu } from "./commands/command-item.ts";
import { editMenu } from "./commands/edit.ts";
import { fileMenu } from "./commands/file.ts";
import { helpMenu } from "./commands/help.ts";
import { previewMenu } from "./commands/preview.ts";
import { viewsMenu } from "./commands/views.ts";
import { windowMenu } from "./commands/window.ts";

/*
 * The commands that menus show. The main process builds the native menu from them, the windows their own menu bar, and both
 * their keys. A command joins the file of its menu here, and editor/commands/ says what it does. Those that no menu of the
 * application shows stand there alone. The commands of the "Add" menu come from the kinds of objects.
 */

const addMenu: Menu = { title: "Add", groups: [] };

export const menus: Menu[] = [applicationMenu, fileMenu, editMenu, previewMenu, addMenu, viewsMenu, windowMenu, helpMenu];

/** The menu whose items a window tells. */
export const isAddMenu = (menu: Menu): boolean => menu === addMenu;

export const getMenuItems = (): CommandItem[] =>
	menus
		.flatMap((menu) => menu.groups.flat())
		.flatMap((line) => ("items" in line ? line.items : [line]))
		.filter((line) => "id" in line);
