import type { EditorWindow } from "../../editor-window.ts";

let start: Promise<boolean> | undefined;

/**
 * Starts Recast, the library for navigation meshes, once for each window. Only the first caller gets an error; others can rely on
 * Recast as well once this resolves.
 */
export async function initializeRecast(editor: EditorWindow): Promise<boolean | undefined> {
	if (start) {
		await start;
		return undefined;
	}
	start = startRecast(editor);
	return start;
}

async function startRecast(editor: EditorWindow): Promise<boolean> {
	try {
		const { init } = await import("@recast-navigation/core");
		await init();
		return true;
	} catch (error) {
		if (error instanceof Error) {
			editor.layout.console.error(`Failed to initialize Recast navigation: ${error.message}`);
		}
		return false;
	}
}
