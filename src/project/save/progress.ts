/*
 * Gives the dialog of a scene's save its own component class, while the shared pausing progress
 * does the work.
 */
import type { EditorWindow } from "../../editor/editor-window.ts";
import { PausingProgressComponent, showPausingProgress } from "../pausing-progress.ts";

export class SaveSceneProgressComponent extends PausingProgressComponent {}

export const showSaveSceneProgressDialog = (editor: EditorWindow, name: string) =>
	showPausingProgress(SaveSceneProgressComponent, editor, name);
