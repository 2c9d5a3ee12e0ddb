import type { Scene } from "korvale";
import type { Editor } from "../editor/main.tsx";
import { isLeavingScene, isRenderingVideo } from "../tools/activity.ts";
import type { MCPToolHandler } from "./handler.ts";
import { getSceneName } from "./project.ts";

// When agents may only look. No tool checks this itself.

export const leavingReason =
	"The user is closing the open scene, and what is changed now would be lost. Wait a moment, then ask get_active_scene which scene is open.";

/** The scene that the agents of a window know about. */
const known = new WeakMap<Editor, Scene>();

function findReason(scene: Scene, editor: Editor): string | null {
	if (isRenderingVideo()) {
		return "A video of the scene is being drawn, and this would show in it. Wait until that is over, or ask the user to cancel it.";
	}
	if (isLeavingScene()) {
		return leavingReason;
	}
	if (known.get(editor) === scene) {
		return null;
	}
	const { lastOpenedScenePath } = editor.state;
	return `The open scene is now ${lastOpenedScenePath ? `"${getSceneName(lastOpenedScenePath)}"` : "a new one"}. Call get_active_scene first.`;
}

/** These tools change neither the scene, nor the view, nor files. Every other tool, also a new one, counts as changing them. */
const isReadOnly = (name: string) =>
	name !== "get_screenshot" && /^(get|list|read|search|inspect)_|^(open_marketplace|execute_batch)$/.test(name);

export const withRefusals =
	(name: string, handler: MCPToolHandler): MCPToolHandler =>
	(scene, data, options) => {
		const { editor } = options;
		// Until the next scene is open, the answer may still name the old one.
		if (!isLeavingScene() && (name === "get_active_scene" || !known.has(editor))) {
			known.set(editor, scene);
		}
		const reason = isReadOnly(name) ? null : findReason(scene, editor);
		if (reason) {
			throw new Error(reason);
		}
		return handler(scene, data, options);
	};
