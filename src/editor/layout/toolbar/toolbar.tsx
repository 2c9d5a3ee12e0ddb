import { application, paths } from "desktop-shell/page";
import { Component } from "react";
import icon from "../../../../assets/icon.svg";
import { openSingleFileDialog } from "../../../tools/dialog.ts";
import { execNodePty } from "../../../tools/node-pty.ts";
import { isDarwin } from "../../../tools/os.ts";
import { showAlert, showConfirm } from "../../../ui/dialog.tsx";
import { ToolbarComponent } from "../../../ui/toolbar.tsx";
import { getAddCommandGroups } from "../../dialogs/command-palette/commands.ts";
import type { Editor } from "../../main.tsx";
import { onEditorMessage } from "../../messages.ts";
import { openProjectFile } from "../../open-project.ts";
import { MenuBar } from "./menu-bar.tsx";
import { getMenus, type MenuActions } from "./menus.ts";

/** The title bar, with the menus where the window shows no native ones. */
export class EditorToolbar extends Component<{ editor: Editor }> {
	private readonly _actions: MenuActions = {
		addCommands: getAddCommandGroups(this.props.editor),
		openProject: () => void this._handleOpenProject(),
		openInCodeEditor: () => void this._handleOpenVisualStudioCode(),
	};
	private readonly _stops: (() => void)[] = [];

	override componentDidMount() {
		const { addCommands, openProject, openInCodeEditor } = this._actions;
		this._stops.push(
			onEditorMessage("editor:open-other-project", openProject),
			onEditorMessage("editor:open-in-code-editor", openInCodeEditor),
			onEditorMessage("editor:add", (channelKey) => {
				void addCommands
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
			return <div className="h-10 w-full shrink-0 [-webkit-app-region:drag]" />;
		}
		return (
			<ToolbarComponent>
				<img src={icon} alt="" className="mx-2.5 w-6" draggable={false} />
				<MenuBar menus={getMenus(this.props.editor, this._actions)} />
			</ToolbarComponent>
		);
	}

	private async _handleOpenProject() {
		const path = openSingleFileDialog({
			title: "Open Project",
			filters: [{ name: "Korvale Editor Project File", extensions: ["kvleditor"] }],
		});
		if (!path || !(await showConfirm("Are you sure?", "This will close the current project and open the selected one."))) {
			return;
		}
		try {
			await openProjectFile(this.props.editor, path);
		} catch (error) {
			showAlert("Can't open the project", error instanceof Error ? error.message : String(error));
		}
	}

	private async _handleOpenVisualStudioCode() {
		const { state, layout } = this.props.editor;
		if (!state.projectPath) {
			return;
		}
		try {
			const terminal = await execNodePty("", { file: "code", args: [`${paths.dirname(state.projectPath)}/`] });
			const status = await terminal.wait();
			if (status !== 0) {
				throw new Error(`the program "code" ended with status ${status}`);
			}
		} catch (error) {
			layout.console.error(`Visual Studio Code could not be opened: ${error instanceof Error ? error.message : error}`);
		}
	}
}
