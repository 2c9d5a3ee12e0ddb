import type { Light } from "korvale";
import type { EditorWindow } from "../../editor/editor-window.ts";

/** Whether a light hangs in the viewport's clustered container, and so stands in no list of the scene. */
export function isClusteredLight(light: Light, editor: EditorWindow): boolean {
	return editor.layout.preview.clusteredLightContainer?.lights.includes(light) ?? false;
}
