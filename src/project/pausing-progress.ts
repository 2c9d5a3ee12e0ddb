import type { EditorWindow } from "../editor/editor-window.ts";
import { SceneProgressComponent, showProgress } from "./progress.tsx";

/** While it is shown the viewport rests: the scene stays as it is, and the page belongs to the job. */
export class PausingProgressComponent extends SceneProgressComponent {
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
		preview.setRenderScene(true);
		throw error;
	}
}
