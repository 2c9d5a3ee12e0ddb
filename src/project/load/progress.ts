/*
 * Shows the shared progress dialog with a component class of its own for loading.
 */
import { SceneProgressComponent, showProgress } from "../progress.tsx";

export class LoadSceneProgressComponent extends SceneProgressComponent {}

export const showLoadSceneProgressDialog = (name: string) => showProgress(LoadSceneProgressComponent, name);
