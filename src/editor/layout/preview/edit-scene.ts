import { type Engine, listenFrom, Scene, SelectionOutlineLayer, Vector3 } from "korvale";
import { keepRenderingPipelinesOrdered } from "korvale-editor-tools";
import { createLightCluster, type LightCluster } from "../../../tools/light/cluster.ts";
import { editEffectsOf } from "../../../tools/rendering/camera-effects.ts";
import { enablePhysics } from "../../../tools/scene/physics.ts";
import { leaveOutOfScreenshots } from "../../../tools/scene/screenshot.ts";
import type { EditorWindow } from "../../editor-window.ts";
import { EditorCamera } from "../../nodes/camera.ts";
import { EditorPreviewGizmo } from "./gizmo/gizmo.ts";
import { keepReadyForPicking } from "./picking.ts";

/** Creates the edited scene, with the tools that belong to it and are disposed with it. */
export interface EditScene {
	engine: Engine;
	scene: Scene;
	camera: EditorCamera;
	gizmo: EditorPreviewGizmo;
	selectionOutlineLayer: SelectionOutlineLayer;
	clusteredLightContainer: LightCluster;
}

/** From here, a new box at the origin is completely visible. At the origin, the camera would be inside it. */
const firstPosition = new Vector3(300, 250, -500);

export function createEditScene(editor: EditorWindow, engine: Engine): EditScene {
	const scene = new Scene(engine);
	// The viewport picks on its own, with its own rules.
	scene.pickOnPointerDown = scene.pickOnPointerUp = scene.pickOnPointerMove = false;
	keepReadyForPicking(scene);

	scene.keepsShadowsCurrent = true;
	editEffectsOf(scene);
	keepRenderingPipelinesOrdered(scene);
	enablePhysics(scene);

	const camera = new EditorCamera("camera", firstPosition, scene);
	camera.setTarget(Vector3.Zero());
	camera.configureFromPreferences();
	scene.activeCamera = camera;
	camera.attachControl(true);
	listenFrom(engine, camera);

	const selectionOutlineLayer = new SelectionOutlineLayer("selectionOutline", scene);
	selectionOutlineLayer.outlineThickness = 4;

	const gizmo = new EditorPreviewGizmo(scene, editor);
	leaveOutOfScreenshots(scene, () => {
		gizmo._gizmosLayer.shouldRender = selectionOutlineLayer.isEnabled = false;
		return () => {
			gizmo._gizmosLayer.shouldRender = selectionOutlineLayer.isEnabled = true;
		};
	});

	return { engine, scene, camera, gizmo, selectionOutlineLayer, clusteredLightContainer: createLightCluster(scene) };
}
