import { type Camera, ElementInput, type TargetCamera } from "korvale";
import { Tween } from "../../tools/animation/tween.ts";
import { tweensMap } from "../../tools/animation/tween-registry.ts";
import { isEditorCamera } from "../../tools/guards/nodes.ts";
import { inParentSpace } from "../../tools/node/parent-space.ts";
import { readWithoutPreview } from "../../tools/scene/animation-preview.ts";
import { isLinked } from "../../tools/scene/contents.ts";
import { beginGesture, endGesture, registerUndoRedo } from "../../tools/undoredo.ts";
import { rememberTransform } from "./paste-transform.ts";

/** Milliseconds without steering. What comes later is a flight of its own. */
const rest = 500;
const simpleName = "flightRecorder";

/**
 * Who looks through a camera of the scene and steers it frames a shot: each flight is a step of the history. This input steers
 * nothing. It is attached with those that do, so whatever moves a camera that the user can't steer is no flight.
 */
class FlightRecorder extends ElementInput {
	private _isFlying = false;
	private _steeredAt = 0;

	override getClassName(): string {
		return "FlightRecorder";
	}

	override getSimpleName(): string {
		return simpleName;
	}

	/** Some inputs move the camera at once, and not with the next frame: they must not come first. */
	protected override listen(element: HTMLElement, signal: AbortSignal): void {
		element.addEventListener("wheel", () => this.steer(), { signal, capture: true });
		element.addEventListener("pointermove", ({ buttons }) => buttons > 0 && this.steer(), { signal, capture: true });
	}

	protected override release(): void {
		if (this._isFlying) {
			stopFlight(this._flown);
			endGesture();
		}
	}

	private get _flown(): TargetCamera {
		return this.camera as TargetCamera; // the viewport offers no others
	}

	/** To be called before the camera moves. */
	steer(): void {
		this._steeredAt = performance.now();
		if (this._isFlying) {
			return;
		}
		this._isFlying = true;
		const camera = this._flown;
		const start = readTransform(camera);
		const hasChanged = () => !camera.isDisposed() && readTransform(camera).numbers !== start.numbers;
		const finish = () => {
			this._isFlying = false;
			if (hasChanged()) {
				recordFlight(camera, start.putBack, readTransform(camera).putBack);
			}
		};
		beginGesture({ hasChanged, finish });
	}

	checkInputs(): void {
		const { _flown: camera } = this;
		if (camera.cameraDirection.lengthSquared() > 0 || camera.cameraRotation.lengthSquared() > 0 || tweensMap.has(camera)) {
			this.steer();
		} else if (this._isFlying && performance.now() - this._steeredAt > rest) {
			endGesture();
		}
	}
}

/** What an animation or a cinematic shows at this moment is not where the user has put the camera. */
const readTransform = (camera: TargetCamera) =>
	readWithoutPreview(() => {
		camera.getWorldMatrix(); // an orbiting camera follows its angles only when somebody asks where it is
		const { position, rotation, rotationQuaternion } = camera;
		return {
			numbers: [position, rotationQuaternion ?? rotation].flatMap((value) => value.asArray()).join(),
			putBack: rememberTransform(camera),
		};
	});

function stopFlight(camera: TargetCamera): void {
	Tween.killTweensOf(camera);
	camera.cameraDirection.set(0, 0, 0);
	camera.cameraRotation.set(0, 0);
}

function recordFlight(camera: TargetCamera, goToStart: () => void, goToEnd: () => void): void {
	const inPlace = inParentSpace(camera, "position");
	const move = (go: () => void) => {
		if (!camera.isDisposed()) {
			stopFlight(camera);
			inPlace(go);
		}
	};
	registerUndoRedo({ objects: [camera], undo: () => move(goToStart), redo: () => move(goToEnd) });
}

/** For the camera that the viewport looks through. The editor's own is no content, and those of linked scenes belong to their files. */
export function recordFlights(camera: Camera): void {
	if (!isEditorCamera(camera) && !isLinked(camera)) {
		camera.inputs.add(new FlightRecorder());
	}
}

/** For whoever is about to move the view in another way than by its inputs. */
export function steerView(camera: Camera): void {
	const recorder = camera.inputs.get(simpleName);
	if (recorder instanceof FlightRecorder) {
		recorder.steer();
	}
}
