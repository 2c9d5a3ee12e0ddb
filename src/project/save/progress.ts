import type { EditorWindow } from "../../editor/editor-window.ts";
import { RestingProgressComponent, showRestingProgress } from "../resting-progress.ts";

export class SaveSceneProgressComponent extends RestingProgressComponent {}

export const showSaveSceneProgressDialog = (editor: EditorWindow, name: string) =>
	showRestingProgress(SaveSceneProgressComponent, editor, name);
