import { type Camera, ElementInput, type TargetCamera } from "korvale";
import { isStill } from "korvale/click";
import { Tween } from "../../tools/animation/tween.ts";
import { tweensMap } from "../../tools/animation/tween-registry.ts";
import { isEditorCamera } from "../../tools/guards/nodes.ts";
import { inParentSpace } from "../../tools/node/parent-space.ts";
import { readWithoutPreview } from "../../tools/scene/animation-preview.ts";
import { isLinked } from "../../tools/scene/contents.ts";
import { beginGesture, endGesture, registerUndoRedo } from "../../tools/undoredo.ts";
import { rememberTransform } from "./paste-transform.ts";

/** Milliseconds without steering that end a flight. */
const rest = 500;
const simpleName = "flightRecorder";

/**
 * Records each flight of a camera as one undo step. It is a camera input, so that it is attached and detached together with the
 * inputs that steer: while the camera is locked or a game runs, nothing is recorded.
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

	/** In the capture phase: an orbiting camera's inputs move it directly in their event listeners. */
	protected override listen(element: HTMLElement, signal: AbortSignal): void {
		element.addEventListener("wheel", () => this.steer(), { signal, capture: true });
		let press: PointerEvent | null = null;
		element.addEventListener("pointerdown", (event) => (press = event), { signal, capture: true });
		const move = (event: PointerEvent) => {
			if (event.buttons === 0) {
				return;
			}
			// A click that slips would turn the view.
			if (press && isStill(press, event)) {
				event.stopImmediatePropagation();
				return;
			}
			press = null;
			this.steer();
		};
		element.addEventListener("pointermove", move, { signal, capture: true });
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

/** Without the preview of an animation or a cinematic, which may move the camera at the moment. */
const readTransform = (camera: TargetCamera) =>
	readWithoutPreview(() => {
		camera.getWorldMatrix(); // updates the position of an orbiting camera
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
	registerUndoRedo({ objects: [camera], keepsRedo: true, undo: () => move(goToStart), redo: () => move(goToEnd) });
}

/** To be called when the viewport switches to a camera. Does nothing for the editor's own camera and those of linked scenes. */
export function recordFlights(camera: Camera): void {
	if (!isEditorCamera(camera) && !isLinked(camera)) {
		camera.inputs.add(new FlightRecorder());
		camera.inputs.addMouseWheel(); // a free camera has none of its own
	}
}

/** To be called before code moves the view for the user, as the focus command does. */
export function steerView(camera: Camera): void {
	const recorder = camera.inputs.get(simpleName);
	if (recorder instanceof FlightRecorder) {
		recorder.steer();
	}
}
