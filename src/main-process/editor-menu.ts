import type { Menu, MenuItem, Shell } from "desktop-shell/main";
import { addCommandGroups } from "../tools/command-items.ts";
import { helpPages } from "../tools/help-pages.ts";
import type { EditorMenuOptions, EditorWindowMessages } from "../tools/messages.ts";

const separator: MenuItem = { separator: true };

/** An item that asks the focused window to run a command. */
function command<K extends keyof EditorWindowMessages>(
	label: string,
	accelerator: string | undefined,
	name: K,
	...args: EditorWindowMessages[K]
): MenuItem {
	return { label, accelerator, click: (window) => window?.send(name, ...args) };
}

/** Groups of items, with a separator between each two. */
const separate = (groups: MenuItem[][]): MenuItem[] => groups.flatMap((group, index) => (index > 0 ? [separator, ...group] : group));

const screenshot = (width: number, height: number, name?: string): MenuItem =>
	command(name ? `${name} (${width}x${height})` : `${width}x${height}`, undefined, "editor:screenshot", { width, height });

const screenshots: MenuItem[] = [
	{ label: "Landscape", header: true },
	screenshot(1280, 720, "720p"),
	screenshot(1920, 1080, "1080p"),
	screenshot(3840, 2160, "4K"),
	{ label: "Square", header: true },
	...[512, 1024, 2048, 4096].map((size) => screenshot(size, size)),
];

const redoKeys = process.platform === "darwin" ? "CommandOrControl+Shift+Z" : "Control+Y";

/**
 * Builds the menu of editor windows anew and installs it. Its keys work in every window, also where no menu bar shows.
 * Commands join it here when a window answers them.
 */
export function setupEditorMenu(shell: Shell, _options: EditorMenuOptions): void {
	const menu: Menu = [
		{
			label: "Korvale Editor",
			submenu: separate([
				[{ label: "About Korvale Editor", role: "about" }],
				[command("Exit Korvale Editor", "CommandOrControl+Q", "editor:quit")],
			]),
		},
		{
			label: "File",
			submenu: separate([
				[command("Open Project...", "CommandOrControl+O", "editor:open-other-project")],
				[command("Save", "CommandOrControl+S", "editor:save")],
				[command("Open in Visual Studio Code", undefined, "editor:open-in-code-editor")],
			]),
		},
		{
			label: "Edit",
			submenu: separate([
				[command("Undo", "CommandOrControl+Z", "editor:undo"), command("Redo", redoKeys, "editor:redo")],
				[{ label: "Select All", accelerator: "CommandOrControl+A", role: "selectAll" }],
				[
					{ label: "Copy", accelerator: "CommandOrControl+C", role: "copy" },
					{ label: "Paste", accelerator: "CommandOrControl+V", role: "paste" },
				],
			]),
		},
		{
			label: "Preview",
			submenu: separate([
				[
					command("Position", "CommandOrControl+T", "editor:gizmo", "position"),
					command("Rotation", "CommandOrControl+R", "editor:gizmo", "rotation"),
					command("Scaling", "CommandOrControl+D", "editor:gizmo", "scaling"),
				],
				[command("Focus Selected Object", "CommandOrControl+F", "editor:focus-selection")],
				[command("Edit Camera", undefined, "editor:edit-camera")],
				[{ label: "Screenshot", submenu: screenshots }],
			]),
		},
		{
			label: "Add",
			submenu: separate(
				addCommandGroups.map((group) =>
					Object.values(group).map(({ text, channelKey }) => command(text, undefined, "editor:add", channelKey)),
				),
			),
		},
		{
			label: "Window",
			submenu: [
				{ label: "Minimize", accelerator: "Command+M", click: (window) => window?.minimize() },
				command("Close", "Command+W", "editor:close"),
			],
		},
		{
			label: "Help",
			submenu: helpPages.map((page) => (page ? { label: page.text, click: () => shell.openUrl(page.url) } : separator)),
		},
	];
	shell.setMenu(menu);
}
