import type { MenuItem, ShellWindow } from "desktop-shell/main";
import type { CommandItem, MenuHeading, SubMenu } from "../tools/commands/command-item.ts";
import { isAddMenu, menus } from "../tools/commands.ts";
import type { Application } from "./application.ts";
import { quitApplication } from "./quit.ts";

const separator: MenuItem = { separator: true };

/** Groups of items, with a separator between each two. */
const separate = (groups: MenuItem[][]): MenuItem[] => groups.flatMap((group, index) => (index > 0 ? [separator, ...group] : group));

/**
 * Builds and installs the menu of editor windows. Its keys work in every window, even where the menu bar is hidden. The commands
 * run in the window that has the focus.
 */
export function setupEditorMenu(application: Application): void {
	const { checked, hidden, add } = application.menuOptions;
	const run = (id: string) => (window: ShellWindow | undefined) => {
		if (id === "minimize-window") {
			void window?.minimize();
		} else if (id === "quit") {
			void quitApplication(application);
		} else {
			window?.send("editor:command", id);
		}
	};
	const makeItem = (line: CommandItem | SubMenu | MenuHeading): MenuItem => {
		if ("heading" in line) {
			return { label: line.heading, header: true };
		}
		if ("items" in line) {
			return { label: line.text, submenu: line.items.filter(isNative).map(makeItem) };
		}
		const { id, text, keys, macKeys, isSceneKey, role } = line;
		return {
			label: text,
			accelerator: isSceneKey ? undefined : process.platform === "darwin" ? (macKeys ?? keys) : keys,
			...(role ? { role } : { click: run(id) }),
			...(checked.includes(id) && { checked: true }),
			// Other windows may still show it.
			...(hidden.includes(id) && { visible: false }),
		};
	};
	const isNative = (line: CommandItem | SubMenu | MenuHeading) => !("id" in line) || line.only !== "window";

	application.shell.setMenu(
		menus
			.filter(({ only }) => only !== "window")
			.map((menu) => ({
				label: menu.title,
				submenu: separate((isAddMenu(menu) ? add : menu.groups).map((group) => group.filter(isNative).map(makeItem))),
			}))
			.filter(({ submenu }) => submenu.some(({ separator, visible = true }) => !separator && visible)),
	);
}
