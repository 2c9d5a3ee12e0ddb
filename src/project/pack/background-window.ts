import { NullEngine, Scene } from "korvale";
import type { EditorWindow } from "../../editor/editor-window.ts";
import { createLightCluster } from "../../tools/light/cluster.ts";
import { enablePhysics } from "../../tools/scene/physics.ts";

/**
 * Stands in for an editor window where a scene is only read and exported: it has a scene that nobody draws, and the settings of
 * the real window, whose console takes all but failures. End it with its engine.
 */
export function createBackgroundWindow({ state, layout }: EditorWindow, onFailure: (message: unknown) => void): EditorWindow {
	const engine = new NullEngine();
	const scene = new Scene(engine);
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
