import type { Camera } from "korvale";
import { ensureNodeMetadata } from "../../../../tools/node/metadata.ts";
import { keepWhileCurrent } from "../stand-in.ts";

interface Lens {
	focalLength: number;
	sensorSize: number;
}

const defaultSensorSize = 36;

/**
 * The field of view of a camera as photographers state it, in millimetres. The camera's metadata keeps both values; the
 * focal length always agrees with the field of view.
 */
class CameraLens {
	/** The field of view that the camera had, for when undo comes back to it: the way there and back rounds. */
	private readonly first: Lens & { fov: number };

	constructor(private readonly camera: Camera) {
		const { fov } = camera;
		const lens = this.lens;
		lens.sensorSize ??= defaultSensorSize;
		const focalLength = lens.sensorSize / 2 / Math.tan(fov / 2);
		// Looking at a camera again must not change its file.
		if (!(Math.abs(focalLength - lens.focalLength) <= focalLength * 1e-9)) {
			lens.focalLength = focalLength;
		}
		this.first = { ...this.lens, fov };
	}

	/** Whether the camera still sees as these values say. */
	get isCurrent(): boolean {
		const { fov } = this.camera;
		const { focalLength, sensorSize } = this.lens;
		const isFirst = focalLength === this.first.focalLength && sensorSize === this.first.sensorSize;
		return fov === (isFirst ? this.first.fov : 2 * Math.atan(sensorSize / (2 * focalLength)));
	}

	private get lens(): Lens {
		return ensureNodeMetadata(this.camera) as Lens; // the constructor sees to both values
	}

	get focalLength(): number {
		return this.lens.focalLength;
	}

	set focalLength(focalLength: number) {
		this.set({ ...this.lens, focalLength });
	}

	get sensorSize(): number {
		return this.lens.sensorSize;
	}

	set sensorSize(sensorSize: number) {
		this.set({ ...this.lens, sensorSize });
	}

	private set({ focalLength, sensorSize }: Lens) {
		const { lens, first, camera } = this;
		lens.focalLength = focalLength;
		lens.sensorSize = sensorSize;
		if (focalLength === first.focalLength && sensorSize === first.sensorSize) {
			camera.fov = first.fov;
		} else {
			camera.setFocalLength(focalLength, sensorSize);
		}
	}
}

/** The same one for a camera, until something else changes its field of view. */
export const getLens = keepWhileCurrent((camera: Camera) => new CameraLens(camera));
