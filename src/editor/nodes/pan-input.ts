import { type Camera, type CameraInput, type TargetCamera, Vector3 } from "korvale";

/** Drags the view sideways and up, with Alt and the left button or with the middle button. The scene follows the pointer. */
export class EditorFreeCameraPanInput implements CameraInput {
	/** Limits of the distance that determines the speed, in scene units. */
	static readonly _panMinDistance = 2;
	static readonly _panMaxDistance = 200;
	/** The largest step in pixels, so that a late frame doesn't throw the camera far away. */
	static readonly _panMaxPixelDelta = 40;
	static readonly _defaultFov = Math.PI / 4;

	camera: Camera | null = null;
	/** Factor on the distance that a pixel stands for. */
	panSensitivityMultiplier = 10;

	private _element: HTMLElement | null = null;
	private _listening: AbortController | null = null;
	private _isPanning = false;
	private _lastClientX = 0;
	private _lastClientY = 0;
	/** Inputs that would also rotate the camera during the drag. */
	private _detachedMouseInput: CameraInput | null = null;

	getClassName(): string {
		return "EditorFreeCameraPanInput";
	}

	getSimpleName(): string {
		return "editorPan";
	}

	/** Takes the flag alone, or after an element. */
	attachControl(...args: unknown[]): void {
		this.detachControl();
		const noPreventDefault = args.find((arg) => typeof arg === "boolean") === true;
		this._element = this.camera?.getEngine().inputElement ?? null;
		if (!this._element) {
			console.warn("EditorFreeCameraPanInput: No canvas found");
			return;
		}
		this._listening = new AbortController();
		// On the document and in the capture phase, to detect a drag before the canvas gets the event.
		const listen = (type: "pointerdown" | "pointermove" | "pointerup" | "pointercancel", react: (event: PointerEvent) => boolean) =>
			document.addEventListener(
				type,
				(event) => {
					if (react(event) && !noPreventDefault) {
						event.preventDefault();
						event.stopPropagation();
					}
				},
				{ capture: true, signal: this._listening!.signal },
			);
		listen("pointerdown", (event) => this._start(event));
		listen("pointermove", (event) => this._move(event));
		listen("pointerup", (event) => this._end(event));
		listen("pointercancel", (event) => this._end(event));
	}

	detachControl(): void {
		this._end();
		this._listening?.abort();
		this._listening = null;
		this._element = null;
	}

	checkInputs(): void {}

	private _start(event: PointerEvent): boolean {
		const isPanButton = event.button === 1 || (event.button === 0 && event.altKey);
		if (event.target !== this._element || !isPanButton) {
			return false;
		}
		this._isPanning = true;
		this._lastClientX = event.clientX;
		this._lastClientY = event.clientY;
		attempt(() => this._element?.setPointerCapture(event.pointerId));

		const inputs = this.camera?.inputs;
		this._detachedMouseInput = inputs?.get("mouse") ?? inputs?.get("pointers") ?? null;
		attempt(() => this._detachedMouseInput && inputs?.detachInput(this._detachedMouseInput));
		document.body.style.cursor = "grabbing";
		return true;
	}

	private _move(event: PointerEvent): boolean {
		if (!this._isPanning) {
			return false;
		}
		const limit = EditorFreeCameraPanInput._panMaxPixelDelta;
		const stepX = Math.max(-limit, Math.min(limit, event.clientX - this._lastClientX));
		const stepY = Math.max(-limit, Math.min(limit, event.clientY - this._lastClientY));
		this._lastClientX = event.clientX;
		this._lastClientY = event.clientY;
		if (this.camera && (stepX !== 0 || stepY !== 0)) {
			this._moveCamera(this.camera as TargetCamera, stepX, stepY); // the editor camera, which can be aimed
		}
		return true;
	}

	private _moveCamera(camera: TargetCamera, stepX: number, stepY: number) {
		const height = Math.max(camera.getEngine().getRenderHeight(), 1);
		const fov = camera.fov || EditorFreeCameraPanInput._defaultFov;
		const distancePerPixel = ((2 * Math.tan(fov / 2) * this._getDistance(camera)) / height) * this.panSensitivityMultiplier;
		const right = camera.getDirection(Vector3.Right());
		const up = camera.getDirection(Vector3.Up());
		// The target is straight ahead and moves along, so the view direction stays the same.
		camera.position.addInPlace(right.scale(-stepX * distancePerPixel)).addInPlace(up.scale(stepY * distancePerPixel));
	}

	/** The farther away the object under the pointer is, the faster the drag. */
	private _getDistance(camera: TargetCamera): number {
		let distance = 10;
		attempt(() => {
			const scene = camera.getScene();
			const { hit, pickedPoint } = scene.pick(scene.pointerX, scene.pointerY);
			if (hit && pickedPoint) {
				distance = Vector3.Distance(camera.globalPosition, pickedPoint);
			}
		});
		return Math.max(EditorFreeCameraPanInput._panMinDistance, Math.min(EditorFreeCameraPanInput._panMaxDistance, distance));
	}

	private _end(event?: PointerEvent): boolean {
		if (!this._isPanning) {
			return false;
		}
		this._isPanning = false;
		const input = this._detachedMouseInput;
		this._detachedMouseInput = null;
		attempt(() => input && this.camera?.inputs.attachInput(input));
		attempt(() => event && this._element?.releasePointerCapture(event.pointerId));
		document.body.style.cursor = "default";
		return true;
	}
}

/**
 * The pointer of a synthetic event can't be captured, and a camera may be gone by the end of a drag. The drag works without
 * capture, too.
 */
function attempt(step: () => unknown) {
	try {
		step();
	} catch {
		// See above.
	}
}
