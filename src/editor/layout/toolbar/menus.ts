import { currentWindow, system } from "desktop-shell/page";
import { saveProject } from "../../../project/save/save.ts";
import { isDomTextInputFocused } from "../../../tools/dom.ts";
import { helpPages } from "../../../tools/help-pages.ts";
import { saveSceneScreenshot } from "../../../tools/scene/screenshot.ts";
import { redo, undo } from "../../../tools/undoredo.ts";
import type { EditorCommand } from "../../dialogs/command-palette/commands.ts";
import type { Editor } from "../../main.tsx";
import type { MenuRow } from "./menu-bar.tsx";
import { editText } from "./text-commands.ts";

const screenshotSizes: ([name: string, width: number, height: number] | string)[] = [
	"Landscape",
	["720p", 1280, 720],
	["1080p", 1920, 1080],
	["4K", 3840, 2160],
	"Square",
	["512x512", 512, 512],
	["1024x1024", 1024, 1024],
	["2048x2048", 2048, 2048],
	["4096x4096", 4096, 4096],
];

function getScreenshotRows(editor: Editor): MenuRow[] {
	return screenshotSizes.map((size): MenuRow => {
		if (typeof size === "string") {
			return { text: size, isHeading: true };
		}
		const [text, width, height] = size;
		return {
			text,
			...(text.includes("x") ? {} : { shortcut: `(${width}x${height})` }),
			action: () => {
				const { scene } = editor.layout.preview;
				return scene && saveSceneScreenshot(scene, { width, height });
			},
		};
	});
}

export interface MenuActions {
	addCommands: EditorCommand[][];
	openProject(): void;
	openInCodeEditor(): void;
}

/**
 * The menus of the window, for systems whose windows show no native menu. Keys are only shown here: the native menu
 * (main-process/editor-menu.ts) and the editor's root bind them.
 */
export function getMenus(editor: Editor, { addCommands, openProject, openInCodeEditor }: MenuActions): [string, MenuRow[]][] {
	// Panels are reached when an item is chosen: an error may have replaced one since the menu was made.
	const panels = () => editor.layout;
	return [
		[
			"File",
			[
				{ text: "Open Project", shortcut: "CTRL+O", action: openProject },
				null,
				{ text: "Save", shortcut: "CTRL+S", action: () => saveProject(editor) },
				null,
				{ text: "Open in Visual Studio Code", disabled: !editor.state.visualStudioCodeAvailable, action: openInCodeEditor },
			],
		],
		[
			"Edit",
			[
				{ text: "Undo", shortcut: "CTRL+Z", action: () => editText(isDomTextInputFocused(), "undo", undo) },
				{ text: "Redo", shortcut: "CTRL+Y", action: () => editText(isDomTextInputFocused(), "redo", redo) },
				null,
				{
					text: "Select All",
					shortcut: "CTRL+A",
					action: () => editText(isDomTextInputFocused(), "selectAll", () => document.execCommand("selectAll")),
				},
				{
					text: "Copy",
					shortcut: "CTRL+C",
					action: () => editText(isDomTextInputFocused(), "copy", () => panels().graph.copySelectedNodes()),
				},
				{
					text: "Paste",
					shortcut: "CTRL+V",
					action: () => editText(isDomTextInputFocused(), "paste", () => panels().graph.pasteSelectedNodes()),
				},
			],
		],
		[
			"Preview",
			[
				{ text: "Position", shortcut: "CTRL+T", action: () => panels().preview.setActiveGizmo("position") },
				{ text: "Rotation", shortcut: "CTRL+R", action: () => panels().preview.setActiveGizmo("rotation") },
				{ text: "Scaling", shortcut: "CTRL+D", action: () => panels().preview.setActiveGizmo("scaling") },
				null,
				{ text: "Focus Selected Object", shortcut: "CTRL+F", action: () => panels().preview.focusObject() },
				null,
				{ text: "Edit Camera", action: () => panels().inspector.setEditedObject(panels().preview.scene?.activeCamera ?? null) },
				null,
				{ text: "Screenshot", rows: getScreenshotRows(editor) },
			],
		],
		[
			"Add",
			addCommands.flatMap((commands, index): MenuRow[] => [
				...(index > 0 ? [null] : []),
				...commands.map(({ text, disabled, action }): MenuRow => ({ text, disabled, action: () => action() })),
			]),
		],
		[
			"Window",
			[
				{ text: "Minimize", shortcut: "CTRL+M", action: () => currentWindow.minimize() },
				{ text: "Close", shortcut: "CTRL+W", action: () => editor.close() },
			],
		],
		["Help", helpPages.map((page): MenuRow => page && { text: page.text, action: () => system.openUrl(page.url) })],
	];
}
