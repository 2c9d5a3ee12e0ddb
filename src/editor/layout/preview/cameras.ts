import { type AbstractMesh, type Camera, type Scene, type TargetCamera, Vector3 } from "korvale";
import { Tween } from "../../../tools/animation/tween.ts";
import { getCameraFocusPositionFor } from "../../../tools/camera/focus.ts";
import { isAbstractMesh, isAnyTransformNode, isCamera, isLight } from "../../../tools/guards/nodes.ts";
import { isNodeLocked } from "../../../tools/node/metadata.ts";
import type { Editor } from "../../main.tsx";

/** Makes another camera of the scene the one that the viewport looks through. */
export function switchToCamera(editor: Editor, camera: Camera): void {
	const { preview, inspector } = editor.layout;
	const scene = preview.scene;
	if (!scene?.cameras.includes(camera)) {
		return;
	}
	scene.activeCamera?.detachControl();
	scene.activeCamera = camera;
	if (!isNodeLocked(camera)) {
		camera.attachControl(true);
	}
	if (preview.previewCamera === camera) {
		preview.setCameraPreviewActive(null);
	}
	inspector?.refresh();
	preview.forceUpdate();
}

/** Where the active camera should look, and stand, to show an object. */
interface Focus {
	target: Vector3;
	position?: Vector3;
}

const boxWithoutGeometry = { minimum: new Vector3(-75, -75, -75), maximum: new Vector3(75, 75, 75) };

function getFocus(object: unknown, camera: Camera): Focus | null {
	if (isCamera(object)) {
		return { target: object.globalPosition.clone() };
	}
	if (isAbstractMesh(object)) {
		return getMeshFocus(object, camera);
	}
	if (isLight(object)) {
		return { target: object.getAbsolutePosition().clone() };
	}
	return isAnyTransformNode(object) ? { target: object.getAbsolutePosition().clone() } : null;
}

function getMeshFocus(mesh: AbstractMesh, camera: Camera): Focus {
	mesh.refreshBoundingInfo({ applyMorph: true, applySkeleton: true, updatePositionsCache: true });
	const { boundingBox, boundingSphere } = mesh.getBoundingInfo();
	const box = mesh.geometry ? { minimum: boundingBox.minimumWorld, maximum: boundingBox.maximumWorld } : boxWithoutGeometry;
	return {
		target: boundingBox.centerWorld.clone(),
		position: getCameraFocusPositionFor(boundingSphere.centerWorld, camera, { ...box, distance: 2 }),
	};
}

/** Turns and moves the active camera, in half a second, so that an object is in view. */
export function focusObject(scene: Scene, object: unknown): void {
	const camera = scene.activeCamera as TargetCamera | null;
	const focus = camera && getFocus(object, camera);
	if (focus) {
		// The place comes first: the camera is aimed from where it then stands.
		void Tween.create(camera, 0.5, { ...(focus.position ? { position: focus.position } : {}), target: focus.target });
	}
}
