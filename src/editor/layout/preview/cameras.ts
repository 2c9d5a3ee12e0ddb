import {
	type AbstractMesh,
	ArcRotateCamera,
	type Camera,
	listenFrom,
	type PlainRecord,
	type Scene,
	type TargetCamera,
	Vector3,
} from "korvale";
import { getKind } from "../../../kinds/index.ts";
import { isPlaying } from "../../../tools/activity.ts";
import { Tween } from "../../../tools/animation/tween.ts";
import type { Focus } from "../../../tools/camera/focus.ts";
import { isVector3 } from "../../../tools/guards/math.ts";
import { isAbstractMesh, isEditorCamera, isNode } from "../../../tools/guards/nodes.ts";
import { isNodeLocked } from "../../../tools/node/metadata.ts";
import { placeInWorld } from "../../../tools/node/parent-space.ts";
import { onCameraSwitchedObservable } from "../../../tools/observables.ts";
import { saveRenderingConfigurationForCamera } from "../../../tools/rendering/index.ts";
import { keepVolumetricLighting } from "../../../tools/rendering/volumetric-lighting.ts";
import { listOwn, listShown } from "../../../tools/scene/contents.ts";
import { chooseGameCamera, isGameCamera, isGameCameraOpen } from "../../../tools/scene/game-camera.ts";
import { toast } from "../../../ui/toaster.tsx";
import { recordFlights, steerView } from "../../edits/flight.ts";
import type { Editor } from "../../main.tsx";
import { isPickable } from "./picking.ts";
import { isTriangleSeen } from "./triangle.ts";

/** Makes another camera of the scene the one that the viewport looks through. */
export function switchToCamera(editor: Editor, camera: Camera): void {
	const { preview, inspector } = editor.layout;
	const scene = preview.scene;
	if (!scene || !listShown(scene, "cameras").includes(camera)) {
		return;
	}
	if (scene.activeCamera) {
		saveRenderingConfigurationForCamera(scene.activeCamera);
		scene.activeCamera.detachControl();
	}
	keepVolumetricLighting(scene.activeCamera, camera);
	scene.activeCamera = camera;
	if (!isEditorCamera(camera) && !isGameCamera(scene, camera.id)) {
		chooseGameCamera(scene, camera.id);
		if (listOwn(scene, "cameras").length > 2) {
			toast.info(`The game now begins with "${camera.name}".`, { id: "game camera" });
		}
	}
	recordFlights(camera);
	// While a game runs, pointer and keys belong to the game.
	if (!isPlaying()) {
		listenFrom(scene.getEngine(), camera);
		if (!isNodeLocked(camera)) {
			camera.attachControl(true);
		}
	}
	if (preview.previewCamera === camera) {
		preview.setCameraPreviewActive(null);
	}
	inspector?.refresh();
	preview.forceUpdate();
	onCameraSwitchedObservable.notify();
}

/** Scenes whose user knows with which camera the game begins. */
const told = new WeakSet<Scene>();

/** When a game begins with one of several cameras, and nobody has said with which. */
export function tellUnchosenCamera(scene: Scene): void {
	if (isGameCameraOpen(scene) && !told.has(scene)) {
		told.add(scene);
		toast.info("The game begins with the oldest camera", { description: "To choose another one, look through it once." });
	}
}

function getFocus(object: unknown, camera: Camera): Focus | null {
	if (isAbstractMesh(object) && object.infiniteDistance) {
		return null; // a sky is everywhere
	}
	const kind = getKind(object);
	if (kind?.getFocus) {
		return kind.getFocus(object as object, camera); // it has a kind
	}
	// Particles fly from a mesh or a point, and are seen there.
	const target = kind?.owner ? (object as PlainRecord)[kind.owner.property] : object;
	if (isVector3(target)) {
		return { target: target.clone() };
	}
	return isNode(target) ? { target: target.getWorldMatrix().getTranslation() } : null;
}

/** A locked camera isn't moved. The editor's own camera has no row, and therefore no lock. */
export const isViewLocked = (camera: Camera): boolean => !isEditorCamera(camera) && isNodeLocked(camera);

/** Rotates and moves the active camera, in half a second, so that an object is in view. */
export function focusObject(scene: Scene, object: unknown): void {
	const camera = scene.activeCamera as TargetCamera | null;
	const focus = camera && !isViewLocked(camera) && getFocus(object, camera);
	// A camera can't be aimed at its own position, which is also where a new camera is created.
	if (focus && (focus.position || Vector3.Distance(focus.target, camera.globalPosition) > 1e-3)) {
		steerView(camera);
		if (focus.position && isEditorCamera(camera)) {
			// It would see nothing of a whole landscape.
			camera.maxZ = Math.max(camera.maxZ, Math.ceil(Vector3.Distance(focus.position, focus.target) * 2));
		}
		// The position is set first, since the direction is computed from it.
		void Tween.create(camera, 0.5, { scene, ...placeInWorld(camera, focus) });
	}
}

/** A camera that was never aimed has its target 1 cm ahead, for instance after its scene was opened. */
const isAimed = (camera: TargetCamera): boolean => Vector3.Distance(camera.getTarget(), camera.globalPosition) > 1.01;

/**
 * The point about which the user turns the view: the target of the camera. One that was never aimed turns about the point in the
 * middle of the view, which becomes its target, or about the middle of all visible meshes if it looks past them.
 */
export function findPivot(scene: Scene, camera: TargetCamera): Vector3 {
	if (isAimed(camera)) {
		return camera.getTarget().clone();
	}
	const isInPlace = (mesh: AbstractMesh) => isPickable(mesh) && !mesh.infiniteDistance;
	const { pickedPoint } = scene.pickWithRay(camera.getForwardRay(camera.maxZ), isInPlace, isTriangleSeen);
	if (pickedPoint) {
		camera.setTarget(pickedPoint);
		return pickedPoint;
	}
	const boxes = listShown(scene, "meshes")
		.filter((mesh) => mesh.geometry && isInPlace(mesh))
		.map((mesh) => mesh.getBoundingInfo().boundingBox);
	if (boxes.length === 0) {
		return camera.getTarget().clone();
	}
	const minimum = boxes.map(({ minimumWorld }) => minimumWorld).reduce((a, b) => Vector3.Minimize(a, b));
	const maximum = boxes.map(({ maximumWorld }) => maximumWorld).reduce((a, b) => Vector3.Maximize(a, b));
	return Vector3.Lerp(minimum, maximum, 0.5);
}

/** The angles of a camera that looks back from each end of the axes. */
const lookBack: [axis: Vector3, rotation: Vector3][] = [
	[new Vector3(0, 1, 0), new Vector3(Math.PI / 2, 0, 0)],
	[new Vector3(0, -1, 0), new Vector3(-Math.PI / 2, 0, 0)],
	[new Vector3(1, 0, 0), new Vector3(0, -Math.PI / 2, 0)],
	[new Vector3(-1, 0, 0), new Vector3(0, Math.PI / 2, 0)],
	[new Vector3(0, 0, 1), new Vector3(0, Math.PI, 0)],
	[new Vector3(0, 0, -1), new Vector3(0, 0, 0)],
];

/** Moves the active camera to this end of an axis, from where it looks back at what it sees now. Orbiting cameras stay. */
export function lookAlong(scene: Scene, axis: Vector3): void {
	const camera = scene.activeCamera as TargetCamera;
	if (camera instanceof ArcRotateCamera || isViewLocked(camera)) {
		return;
	}
	const pivot = findPivot(scene, camera);
	const distance = Math.max(Vector3.Distance(camera.globalPosition, pivot), 100);
	const [, lookingBack] = lookBack.find(([direction]) => direction.equals(axis))!;
	const pose = placeInWorld(camera, { position: pivot.add(axis.scale(distance)), rotation: lookingBack });
	const { x, y, z } = pose.rotation!;
	const present = camera.rotation;
	const rotation = new Vector3(nearestAngle(x, present.x), nearestAngle(y, present.y), nearestAngle(z, present.z));
	steerView(camera);
	Tween.killTweensOf(camera);
	const turn = camera.rotationQuaternion ? { rotationQuaternion: rotation.toQuaternion() } : { rotation };
	void Tween.create(camera, 0.35, { position: pose.position, ...turn });
}

/** The equivalent angle closest to the present one, so that a camera doesn't rotate all the way back. */
function nearestAngle(angle: number, present: number): number {
	const round = 2 * Math.PI;
	return angle + round * Math.round((present - angle) / round);
}
