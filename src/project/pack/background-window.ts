import { createHelperScene, NullEngine } from "korvale";
import type { EditorWindow } from "../../editor/editor-window.ts";
import { createLightCluster } from "../../tools/light/cluster.ts";
import { enablePhysics } from "../../tools/scene/physics.ts";

/**
 * A replacement for the editor window to read and export a scene in the background. The scene is never drawn; settings are those
 * of the real window, whose console shows warnings and progress. Errors go to `onFailure`. Dispose its engine at the end.
 */
export function createBackgroundWindow({ state, layout }: EditorWindow, onFailure: (message: unknown) => void): EditorWindow {
	const engine = new NullEngine();
	const scene = createHelperScene(engine);
	enablePhysics(scene);
	const preview = {
		engine,
		scene,
		clusteredLightContainer: createLightCluster(scene),
		previewCamera: null,
		loadedScenePath: null,
		state: {},
		setRenderScene() {},
		gizmo: { attachedObject: null, setAttachedObject() {} },
	};
	const console = {
		log() {},
		warn: (message: unknown) => layout.console.warn(message as string),
		error: onFailure,
		progress: layout.console.progress.bind(layout.console),
	};
	const graph = { refresh: async () => {}, setSelectedNode() {} };
	const inspector = { setEditedObject() {} };
	const window = { state, props: {}, layout: { preview, console, graph, inspector, forceUpdate() {}, selectTab() {} } };
	return window as unknown as EditorWindow; // what reading and exporting use
}
