import { ClusteredLightContainer, NullEngine, Scene, Vector3 } from "korvale";
import type { EditorWindow } from "../../src/editor/editor-window.ts";
import { EditorCamera } from "../../src/editor/nodes/camera.ts";
import { editEffectsOf } from "../../src/tools/rendering/index.ts";
import { enablePhysics } from "../../src/tools/scene/physics.ts";

// Tools show what they have changed with the next frame.
globalThis.requestAnimationFrame ??= (callback) => Number(setTimeout(callback, 0, 0));

export interface SceneEditor {
	editor: EditorWindow;
	scene: Scene;
	/** Everything that reached the console panel, with its level before it. */
	lines: string[];
}

/** An editor window as far as loading and saving need it: a scene that nobody draws, and a console. */
export function createSceneEditor(state: Partial<EditorWindow["state"]> = {}): SceneEditor {
	const scene = new Scene(new NullEngine());
	enablePhysics(scene);
	editEffectsOf(scene);
	const camera = new EditorCamera("camera", Vector3.Zero(), scene);
	scene.activeCamera = camera;
	const lines: string[] = [];
	const write = (level: string) => (message: unknown) => void lines.push(`${level}: ${message}`);
	const preview = {
		scene,
		engine: scene.getEngine(),
		camera,
		clusteredLightContainer: new ClusteredLightContainer("Clustered Light Container", [], scene),
		loadedScenePath: null,
		state: {},
		isRendering: true,
		updateGizmoSnapPreferences(gizmoSnap: object) {
			Object.assign(preview.state, { gizmoSnap });
		},
		setState() {},
		setRenderScene(value: boolean) {
			preview.isRendering = value;
		},
		gizmo: { setAttachedObject() {} },
	};
	const editor = {
		state: { plugins: [], ...state },
		props: { projectPath: null },
		setState(change: object, done?: () => void) {
			Object.assign(editor.state, change);
			done?.();
		},
		layout: {
			forceUpdate() {},
			selectTab() {},
			preview,
			console: { log: write("log"), warn: write("warn"), error: write("error"), progress: async () => ({ setState() {} }) },
			graph: { refresh: async () => {}, setSelectedNode() {}, getSelectedNodes: () => [] },
			inspector: { state: {}, setEditedObject() {}, refresh() {} },
			animations: { setEditedObject() {}, refresh() {} },
		},
	};
	return { editor: editor as unknown as EditorWindow, scene, lines }; // the members that this code uses
}
