/*
 * Carries out the commands that concern the project as a whole, from opening and saving to
 * exporting, running and showing its folder in a code editor. The table maps command ids to
 * entries, and the longer actions stand below it as functions that receive the editor window. Some
 * failures are told where they arise: a failed run goes to the console, a failed opening to an
 * alert.
 */
import { paths } from "desktop-shell/page";
import { exportProject } from "../../project/export/export.ts";
import { startProjectDevProcess } from "../../project/run-project.tsx";
import { saveProject } from "../../project/save/save.ts";
import { openSingleFileDialog } from "../../tools/dialog.ts";
import { commitTypedText } from "../../tools/dom.ts";
import { reasonOf } from "../../tools/reason.ts";
import { showAlert } from "../../ui/dialog.tsx";
import { openInCodeEditor } from "../code-editor.ts";
import type { Command } from "../commands.ts";
import type { EditorWindow } from "../editor-window.ts";
import { openProjectFile } from "../open-project.ts";
import { saveTabs } from "../unsaved-work.ts";

const isForOneScene = ({ props }: EditorWindow) => props.editedScenePath !== undefined;

export const commands: Record<string, Command> = {
	"open-project": {
		// A window for one scene never writes a project file, so it would lose the other project's settings.
		isHidden: isForOneScene,
		isEnabled: (editor) => !isForOneScene(editor),
		run: openProject,
	},
	"save-project": { palette: "Commands", run: save },
	"generate-project": { run: (editor) => editor.setState({ generateProject: true }) },
	"generate-scene": { run: generateScene },
	// The console tells what is missing.
	"run-project": { run: (editor) => startProjectDevProcess(editor).catch((error) => console.error(error)) },
	"open-in-code-editor": {
		isEnabled: ({ state }) => state.visualStudioCodeAvailable,
		getDisabledReason: ({ state }) =>
			state.visualStudioCodeAvailable
				? null
				: 'Visual Studio Code was not found. Install it with its command "code", and start the editor again.',
		run: openFolderInCodeEditor,
	},
};

async function save(editor: EditorWindow) {
	// These are fast, and a game that is played right after "Project saved" must have them.
	try {
		await saveTabs();
	} finally {
		// Runs even if saving the tabs fails. That error still reaches the caller afterwards,
		// unless saving the project throws one of its own.
		await saveProject(editor);
	}
}

function generateScene(editor: EditorWindow) {
	// Typed text is committed before the export starts, so that the export can include it.
	commitTypedText();
	return exportProject(editor);
}

async function openProject(editor: EditorWindow) {
	const path = openSingleFileDialog({
		title: "Open Project",
		filters: [{ name: "Korvale Editor Project File", extensions: ["kvleditor"] }],
	});
	// Without a chosen file there is nothing to open, and the window stays as it is.
	if (!path) {
		return;
	}
	try {
		await openProjectFile(editor, path);
	} catch (error) {
		showAlert("Can't open the project", reasonOf(error));
	}
}

async function openFolderInCodeEditor(editor: EditorWindow) {
	const { projectPath } = editor.state;
	if (projectPath) {
		// The folder is passed, not the project file: "/games/a/b.kvleditor" becomes "/games/a/".
		await openInCodeEditor(editor, `${paths.dirname(projectPath)}/`);
	}
}
