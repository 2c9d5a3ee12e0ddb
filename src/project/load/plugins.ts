import type { EditorWindow } from "../../editor/editor-window.ts";
import { requirePlugin } from "../../tools/plugin.ts";
import { reasonOf } from "../../tools/reason.ts";

/** Loads the project's plug-ins in their order. One that fails costs only itself. */
export async function loadProjectPlugins(editor: EditorWindow, projectPath: string): Promise<void> {
	for (const nameOrPath of editor.state.plugins) {
		try {
			await requirePlugin(editor, { pluginNameOrPath: nameOrPath, projectPath });
		} catch (error) {
			console.error(error);
			editor.layout.console.error(`Failed to load plugin from project "${nameOrPath}": ${reasonOf(error)}`);
		}
	}
}
