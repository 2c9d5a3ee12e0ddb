import { ArcRotateCamera, Camera, FreeCamera, type Node, type TargetCamera, UniversalCamera, Vector3 } from "korvale";
import { Camera as CameraIcon } from "lucide-react";
import type { EditorWindow } from "../editor/editor-window.ts";
import { giveNewIds } from "../tools/new-ids.ts";
import { loadCameraEffects, serializeCameraEffects } from "../tools/rendering/index.ts";
import { fileForEach } from "./files/file-for-each.ts";
import type { ObjectKind } from "./kind.ts";
import { CameraViewportIcon } from "./viewport-icons.tsx";

/** In scene units. */
const minOrbit = 2;
const defaultOrbit = 500;
/** What is nearer than this is looked at closely. */
const closeUp = 50;

export function addFreeCamera(editor: EditorWindow, parent?: Node): FreeCamera {
	return configureAddedCamera(editor, new FreeCamera("New Free Camera", Vector3.Zero(), editor.layout.preview.scene!, false), parent);
}

export function addArcRotateCamera(editor: EditorWindow, parent?: Node): ArcRotateCamera {
	const scene = editor.layout.preview.scene!;
	const camera = new ArcRotateCamera("New Arc-Rotate Camera", 0, 0, 10, Vector3.Zero(), scene, false);
	configureAddedCamera(editor, camera, parent);
	if (camera.radius < minOrbit) {
		// The user's view was never aimed at anything. A camera with its target right before it would only turn on the spot.
		const { origin, direction } = camera.getForwardRay();
		camera.setTarget(findAhead(camera) ?? origin.add(direction.scale(defaultOrbit)));
	}
	return camera;
}

export function addUniversalCamera(editor: EditorWindow, parent?: Node): UniversalCamera {
	const camera = new UniversalCamera("New Universal Camera", Vector3.Zero(), editor.layout.preview.scene!, false);
	return configureAddedCamera(editor, camera, parent);
}

/** In millimetres: to the eye, the field of view of the editor's camera, in a number that reads well. */
const focalLength = 43;
const sensorSize = 36;

/** What is in the middle of the view. */
const findAhead = (camera: Camera, distance?: number): Vector3 | null =>
	camera.getScene().pickWithRay(camera.getForwardRay(distance), (mesh) => mesh.isPickable && mesh.isEnabled() && !mesh.infiniteDistance)
		.pickedPoint;

/** A new camera sees what the user sees, and as far as anybody wants to see. */
function configureAddedCamera<T extends TargetCamera>(editor: EditorWindow, camera: T, parent?: Node): T {
	const editorCamera = editor.layout.preview.camera;
	if (editorCamera) {
		camera.position = editorCamera.position.clone();
		camera.target = editorCamera.target.clone();
	}
	camera.setFocalLength(focalLength, sensorSize);
	camera.maxZ = 1_500_000;
	if (!findAhead(camera, closeUp)) {
		camera.minZ = 5; // nearer, and surfaces that lie close together flicker in the distance
	}
	giveNewIds(camera).parent = parent ?? null;
	return camera;
}

export const camera: ObjectKind<Camera> = {
	classNames: ["Camera", "TargetCamera", "FreeCamera", "UniversalCamera", "ArcRotateCamera"],
	family: "camera",
	add: [
		{ id: "add-free-camera", text: "Free Camera", make: addFreeCamera },
		{ id: "add-arc-rotate-camera", text: "Arc Rotate Camera", make: addArcRotateCamera },
	],
	file: fileForEach({
		folder: "cameras",
		words: "camera",
		read: (record, { scene }) => Camera.Parse(record, scene),
	}),
	completeClone(camera, clone) {
		const effects = Object.entries(serializeCameraEffects(camera)).filter(([, record]) => record !== null);
		loadCameraEffects(clone, Object.fromEntries(effects), console.error);
	},
	icon: CameraIcon,
	look: "text-sky-500",
	viewportIcon: CameraViewportIcon,
};
