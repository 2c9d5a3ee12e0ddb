import type { PageAccelerator } from "../messages.ts";
import type { Menu, MenuItem, MenuRole } from "./menu.ts";
import type { ShellWindow } from "./types.ts";

/** Handled by the browser in a focused text field, without a menu. */
const editingRoles = new Set<MenuRole | undefined>(["undo", "redo", "cut", "copy", "paste", "selectAll"]);

const isMac = process.platform === "darwin";

/** "CommandOrControl+Shift+Z" → the matching key event; undefined when this system doesn't have such a key. */
function parseAccelerator(text: string, mac = isMac): Omit<PageAccelerator, "name"> | undefined {
	const parts = text.split("+").map((part) => part.trim().toLowerCase());
	const key = parts.pop() ?? "";
	const has = (...names: string[]) => parts.some((part) => names.includes(part));
	const either = has("commandorcontrol", "cmdorctrl");
	if (!mac && has("command", "cmd")) {
		return undefined;
	}
	return {
		key: key === "plus" ? "+" : key.length === 1 ? key.toUpperCase() : key,
		control: has("control", "ctrl") || (either && !mac),
		meta: has("command", "cmd", "meta", "super") || (either && mac),
		alt: has("alt", "option"),
		shift: has("shift"),
	};
}

const nameOf = ({ key, control, meta, alt, shift }: Omit<PageAccelerator, "name">) =>
	[control && "Control", meta && "Meta", alt && "Alt", shift && "Shift", key].filter(Boolean).join("+");

/** The keys of the menu. Pages compare key events with `items`, and send the name of the item that was pressed. */
export class Accelerators {
	items: PageAccelerator[] = [];
	private targets = new Map<string, MenuItem>();

	constructor(private readonly onChange: (items: PageAccelerator[]) => void) {}

	set(menu: Menu): void {
		this.items = [];
		this.targets.clear();
		this.add(menu);
		this.onChange(this.items);
	}

	private add(menu: Menu): void {
		for (const item of menu) {
			const { accelerator, role, submenu, enabled = true } = item;
			if (!enabled) {
				continue;
			}
			const keys = accelerator && !editingRoles.has(role) ? parseAccelerator(accelerator) : undefined;
			if (keys && !this.targets.has(nameOf(keys))) {
				this.items.push({ name: nameOf(keys), ...keys });
				this.targets.set(nameOf(keys), item);
			}
			this.add(submenu ?? []);
		}
	}

	press(name: string, window: ShellWindow): void {
		const item = this.targets.get(name);
		if (item?.click) {
			item.click(window);
		} else if (item?.role === "minimize") {
			void window.minimize();
		} else if (item?.role === "close") {
			void window.close();
		}
	}
}
