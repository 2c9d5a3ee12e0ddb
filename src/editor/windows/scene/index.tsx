/*
 * Puts a whole `Editor` into the window and sets it up for one scene after mounting. The steps
 * build on each other: the preview must have its scene, then trust is announced, the configuration
 * is published and the snapping is applied, and only then the scene is loaded.
 */
import "../../layout.css";
import "../../overrides.ts";
import { paths } from "desktop-shell/page";
import { Component } from "react";
import { loadScene } from "../../../project/load/scene.ts";
import { noteStoredSettings, readSnapping } from "../../../project/save/project-file.ts";
import type { EditorWindows } from "../../../tools/editor-windows.ts";
import { onProjectConfigurationChangedObservable, projectConfiguration } from "../../../tools/project-configuration.ts";
import { announceTrust } from "../../../tools/project-trust.ts";
import { waitUntil } from "../../../tools/tools.ts";
import { toast } from "../../../ui/toaster.tsx";
import { Editor } from "../../main.tsx";

/** One scene of a project in a window of its own: a whole editor, which saves this scene alone. */
export default class SceneEditorWindow extends Component<EditorWindows["scene"]> {
	/**
	 * React sets this ref before it calls `componentDidMount`, so the editor is there by then.
	 */
	private _editor: Editor | null = null;

	override render() {
		const { projectPath, scenePath } = this.props;
		return (
			<Editor
				projectPath={projectPath}
				editedScenePath={scenePath}
				ref={(editor) => {
					this._editor = editor;
				}}
			/>
		);
	}

	override async componentDidMount() {
		const editor = this._editor!;
		const { appPath, scenePath, projectPath } = this.props;
		const projectFolder = paths.dirname(projectPath);
		editor.path = appPath;
		// The layout and its preview can appear later than the editor itself, and the steps below
		// use both.
		await waitUntil(() => editor.layout?.preview?.scene);
		await announceTrust(projectFolder);
		// The path has to be set before the notification, which hands this same object to the
		// listeners.
		projectConfiguration.path = projectPath;
		onProjectConfigurationChangedObservable.notify(projectConfiguration);
		editor.setState({ lastOpenedScenePath: scenePath });
		const gizmoSnap = await readSnapping(projectFolder);
		noteStoredSettings(editor, { gizmoSnap });
		editor.layout.preview.updateGizmoSnapPreferences(gizmoSnap);
		editor.layout.preview.setState({
			playEnabled: false,
			playDisabledReason: "Can't play the scene here, only in the project's own window.",
		});
		try {
			await loadScene(editor, projectFolder, scenePath);
		} catch (error) {
			// The loader has told the console.
			toast.error(`"${paths.basename(scenePath)}" can't be edited.`, { description: error instanceof Error ? error.message : undefined });
		}
		// Also reached after a failed load, so that the graph and the inspector show whatever the
		// preview's scene holds then.
		void editor.layout.graph.refresh();
		editor.layout.inspector.setEditedObject(editor.layout.preview.scene);
	}
}
