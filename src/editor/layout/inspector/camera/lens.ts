import type { Camera } from "korvale";
import { ensureNodeMetadata } from "../../../../tools/node/metadata.ts";
import { keepWhileCurrent } from "../stand-in.ts";

interface Lens {
	focalLength: number;
	sensorSize: number;
}

const defaultSensorSize = 36;

const readStored = ({ metadata }: Camera): Partial<Lens> => ({
	focalLength: metadata?.["focalLength"],
	sensorSize: metadata?.["sensorSize"],
});

/**
 * The field of view of a camera in photographic terms, in millimetres. Focal length and field of view always match. The camera's
 * metadata stores both only after they were edited: just viewing a camera must not change its file.
 */
class CameraLens {
	private _lens: Lens;
	/** The original values, so that undo restores them exactly, without rounding. */
	private readonly _first: { lens: Lens; stored: Partial<Lens>; fov: number };

	constructor(private readonly _camera: Camera) {
		const { fov } = _camera;
		const stored = readStored(_camera);
		const sensorSize = stored.sensorSize ?? defaultSensorSize;
		// The conversion through the field of view loses the last digits: 43 mm would become 42.99999999999999.
		const focalLength = Number((sensorSize / 2 / Math.tan(fov / 2)).toPrecision(12));
		const isStored = Math.abs(focalLength - (stored.focalLength ?? 0)) <= focalLength * 1e-9;
		this._lens = { focalLength: isStored ? stored.focalLength! : focalLength, sensorSize };
		this._first = { lens: this._lens, stored, fov };
	}

	/** Whether the camera's field of view still matches these values. */
	get isCurrent(): boolean {
		const { focalLength, sensorSize } = this._lens;
		const fov = this._isFirst ? this._first.fov : 2 * Math.atan(sensorSize / (2 * focalLength));
		return fov === this._camera.fov && sensorSize === (readStored(this._camera).sensorSize ?? defaultSensorSize);
	}

	private get _isFirst(): boolean {
		const { _lens: lens, _first: first } = this;
		return lens.focalLength === first.lens.focalLength && lens.sensorSize === first.lens.sensorSize;
	}

	get focalLength(): number {
		return this._lens.focalLength;
	}

	set focalLength(focalLength: number) {
		this._set({ ...this._lens, focalLength });
	}

	get sensorSize(): number {
		return this._lens.sensorSize;
	}

	set sensorSize(sensorSize: number) {
		this._set({ ...this._lens, sensorSize });
	}

	private _set(lens: Lens) {
		const { _first: first, _camera: camera } = this;
		this._lens = lens;
		Object.assign(ensureNodeMetadata(camera), this._isFirst ? first.stored : lens);
		if (this._isFirst) {
			camera.fov = first.fov;
		} else {
			camera.setFocalLength(lens.focalLength, lens.sensorSize);
		}
	}
}

/** Returns the same object for a camera until something else changes its field of view. */
export const getLens = keepWhileCurrent((camera: Camera) => new CameraLens(camera));
