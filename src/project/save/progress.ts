import type { EditorWindow } from "../../editor/editor-window.ts";
import { SceneProgressComponent, showProgress } from "../progress.tsx";

/** While it is shown the viewport rests, so that the scene stays as it is being written. */
export class SaveSceneProgressComponent extends SceneProgressComponent {
	resumeRendering: () => void = () => {};

	override dispose(): void {
		this.resumeRendering();
		super.dispose();
	}
}

export async function showSaveSceneProgressDialog(editor: EditorWindow, name: string): Promise<SaveSceneProgressComponent> {
	const { preview } = editor.layout;
	preview.setRenderScene(false);
	const progress = await showProgress(SaveSceneProgressComponent, name);
	progress.resumeRendering = () => preview.setRenderScene(true);
	return progress;
}
