import type { EditorWindow } from "../../editor/editor-window.ts";
import { locatePlugin, requirePlugin, watchPlugin } from "../../tools/plugin.ts";
import { projectConfiguration } from "../../tools/project-configuration.ts";
import { reasonOf } from "../../tools/reason.ts";

/** Loads the project's plug-ins in their order. One that fails costs only itself. */
export async function loadProjectPlugins(editor: EditorWindow, projectPath: string): Promise<void> {
	for (const nameOrPath of editor.state.plugins) {
		const options = { pluginNameOrPath: nameOrPath, projectPath };
		try {
			await requirePlugin(editor, options);
		} catch (error) {
			console.error(error);
			editor.layout.console.error(`Failed to load plugin from project "${nameOrPath}": ${reasonOf(error)}`);
			const plugin = locatePlugin(nameOrPath, projectPath);
			if (plugin?.isLocal && projectConfiguration.path === projectPath) {
				// It will load once its author has fixed it.
				watchPlugin(editor, plugin.path, options);
			}
		}
	}
}
