/*
 * Ties the rendering of the preview to the life of a progress dialog: it stops before the dialog
 * is created and resumes when the dialog is disposed of.
 */
import type { EditorWindow } from "../editor/editor-window.ts";
import { SceneProgressComponent, showProgress } from "./progress.tsx";

/** Also pauses the viewport: the scene doesn't change, and the job gets the main thread. */
export class PausingProgressComponent extends SceneProgressComponent {
	/**
	 * Does nothing until `showPausingProgress` has the dialog and replaces it.
	 */
	resumeRendering: () => void = () => {};

	override dispose(): void {
		this.resumeRendering();
		super.dispose();
	}
}

export async function showPausingProgress<T extends PausingProgressComponent>(
	Type: new (props: { name: string; container?: HTMLElement }) => T,
	{ layout: { preview } }: EditorWindow,
	name: string,
): Promise<T> {
	preview.setRenderScene(false);
	try {
		const progress = await showProgress(Type, name);
		progress.resumeRendering = () => preview.setRenderScene(true);
		return progress;
	} catch (error) {
		// Without a dialog nobody will call `dispose()`, so the viewport would stay frozen.
		preview.setRenderScene(true);
		throw error;
	}
}
