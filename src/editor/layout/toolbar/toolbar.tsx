import { application, currentWindow, paths, system } from "desktop-shell/page";
import { Component, type ReactNode } from "react";
import { saveProject } from "../../../project/save/save.ts";
import { openSingleFileDialog } from "../../../tools/dialog.ts";
import { helpPages } from "../../../tools/help-pages.ts";
import { execNodePty } from "../../../tools/node-pty.ts";
import { isDarwin } from "../../../tools/os.ts";
import { saveSceneScreenshot } from "../../../tools/scene/screenshot.ts";
import { redo, undo } from "../../../tools/undoredo.ts";
import { showAlert, showConfirm } from "../../../ui/dialog.tsx";
import {
	Menubar,
	MenubarContent,
	MenubarItem,
	MenubarLabel,
	MenubarMenu,
	MenubarSeparator,
	MenubarShortcut,
	MenubarSub,
	MenubarSubContent,
	MenubarSubTrigger,
	MenubarTrigger,
} from "../../../ui/menubar.tsx";
import { ToolbarComponent } from "../../../ui/toolbar.tsx";
import { getAddCommandGroups } from "../../dialogs/command-palette/commands.ts";
import type { Editor } from "../../main.tsx";
import { onEditorMessage } from "../../messages.ts";
import { openProjectFile } from "../../open-project.ts";

/** A line of the menu bar; null is a separator. */
type MenuRow = {
	text: string;
	shortcut?: string;
	disabled?: boolean;
	action?: () => unknown;
	rows?: MenuRow[];
	isHeading?: boolean;
} | null;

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

/** The title bar with the menu bar of the window, for systems whose windows show no native menu. */
export class EditorToolbar extends Component<{ editor: Editor }> {
	private readonly _addCommands = getAddCommandGroups(this.props.editor);
	private readonly _stops: (() => void)[] = [];

	override componentDidMount() {
		this._stops.push(
			onEditorMessage("editor:open-other-project", () => void this._handleOpenProject()),
			onEditorMessage("editor:open-in-code-editor", () => void this._handleOpenVisualStudioCode()),
			onEditorMessage("editor:add", (channelKey) => {
				this._addCommands
					.flat()
					.find((command) => command.channelKey === channelKey)
					?.action();
			}),
		);
	}

	override componentWillUnmount() {
		for (const stop of this._stops.splice(0)) {
			stop();
		}
	}

	override render() {
		if (isDarwin() && !application.env["DEBUG"]) {
			return <div className="app-drag h-10 w-full" />;
		}
		return (
			<ToolbarComponent>
				<Menubar className="border-none bg-transparent">
					{this._getMenus().map(([title, rows]) => (
						<MenubarMenu key={title}>
							<MenubarTrigger>{title}</MenubarTrigger>
							<MenubarContent>{rows.map(renderRow)}</MenubarContent>
						</MenubarMenu>
					))}
				</Menubar>
			</ToolbarComponent>
		);
	}

	private _getMenus(): [string, MenuRow[]][] {
		const { editor } = this.props;
		const { preview, inspector } = editor.layout ?? {};
		return [
			[
				"File",
				[
					{ text: "Open Project", shortcut: "CTRL+O", action: () => this._handleOpenProject() },
					null,
					{ text: "Save", shortcut: "CTRL+S", action: () => saveProject(editor) },
					null,
					{
						text: "Open in Visual Studio Code",
						disabled: !editor.state.visualStudioCodeAvailable,
						action: () => this._handleOpenVisualStudioCode(),
					},
				],
			],
			[
				"Edit",
				[
					{ text: "Undo", shortcut: "CTRL+Z", action: undo },
					{ text: "Redo", shortcut: "CTRL+Y", action: redo },
					null,
					{ text: "Select All", shortcut: "CTRL+A", action: () => document.execCommand("selectAll") },
					{ text: "Copy", shortcut: "CTRL+C", action: () => document.execCommand("copy") },
					{ text: "Paste", shortcut: "CTRL+V", action: () => editor.layout.graph.pasteSelectedNodes() },
				],
			],
			[
				"Preview",
				[
					{ text: "Position", shortcut: "CTRL+T", action: () => preview?.setActiveGizmo("position") },
					{ text: "Rotation", shortcut: "CTRL+R", action: () => preview?.setActiveGizmo("rotation") },
					{ text: "Scaling", shortcut: "CTRL+D", action: () => preview?.setActiveGizmo("scaling") },
					null,
					{ text: "Focus Selected Object", shortcut: "CTRL+F", action: () => preview?.focusObject() },
					null,
					{ text: "Edit Camera", action: () => inspector?.setEditedObject(preview?.scene?.activeCamera ?? null) },
					null,
					{ text: "Screenshot", rows: this._getScreenshotRows() },
				],
			],
			["Add", this._addCommands.flatMap((commands, index): MenuRow[] => (index > 0 ? [null, ...commands] : commands))],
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

	private _getScreenshotRows(): MenuRow[] {
		return screenshotSizes.map((size): MenuRow => {
			if (typeof size === "string") {
				return { text: size, isHeading: true };
			}
			const [text, width, height] = size;
			return {
				text,
				...(text.includes("x") ? {} : { shortcut: `(${width}x${height})` }),
				action: () => saveSceneScreenshot(this.props.editor.layout.preview.scene!, { width, height }),
			};
		});
	}

	private async _handleOpenProject() {
		const path = openSingleFileDialog({
			title: "Open Project",
			filters: [{ name: "Korvale Editor Project File", extensions: ["kvleditor"] }],
		});
		if (path && (await showConfirm("Are you sure?", "This will close the current project and open the selected one."))) {
			try {
				await openProjectFile(this.props.editor, path);
			} catch (error) {
				showAlert("Can't open the project", error instanceof Error ? error.message : String(error));
			}
		}
	}

	private async _handleOpenVisualStudioCode() {
		const { projectPath } = this.props.editor.state;
		if (projectPath) {
			const terminal = await execNodePty("", { file: "code", args: [`${paths.dirname(projectPath)}/`] });
			await terminal.wait();
		}
	}
}

function renderRow(row: MenuRow, index: number): ReactNode {
	if (!row) {
		return <MenubarSeparator key={index} />;
	}
	if (row.isHeading) {
		return <MenubarLabel key={row.text}>{row.text}</MenubarLabel>;
	}
	if (row.rows) {
		return (
			<MenubarSub key={row.text}>
				<MenubarSubTrigger>{row.text}</MenubarSubTrigger>
				<MenubarSubContent>{row.rows.map(renderRow)}</MenubarSubContent>
			</MenubarSub>
		);
	}
	return (
		<MenubarItem key={row.text} disabled={row.disabled} onClick={() => void row.action?.()}>
			{row.text}
			{row.shortcut && <MenubarShortcut>{row.shortcut}</MenubarShortcut>}
		</MenubarItem>
	);
}
