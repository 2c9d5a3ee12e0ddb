import type { TransformNode } from "../scene/transformNode.ts";
import type { AudioOutput } from "./audioOutput.ts";
import { toAudioSpace } from "./sceneListener.ts";

/** Up to this distance, in units, a sound has its full volume. */
const fullStrength = 100;

/** The position of a sound, and how its volume depends on the distance. */
export class SpatialSound {
	/** Null where there is no audio. */
	readonly panner: PannerNode | null;
	private _node: TransformNode | null = null;
	private _maxDistance = 1000;
	private _panningModel: PanningModelType = "equalpower";
	private _distanceModel: DistanceModelType = "linear";
	private readonly _stop: () => void;

	constructor(output: AudioOutput | null) {
		this.panner = output?.context.createPanner() ?? null;
		this.panner?.connect(output!.context.destination);
		this._stop = output?.follow(() => this._updatePosition()) ?? (() => {});
		this._apply();
		Object.defineProperties(this, { panner: { enumerable: false }, _node: { enumerable: false } });
	}

	/** From now on, the sound has the position of this node. */
	attach(node: TransformNode | null): void {
		this._node = node;
		this._updatePosition();
	}

	private _updatePosition(): void {
		const { _node: node, panner } = this;
		if (panner && node && !node.isDisposed()) {
			const [x, y, z] = toAudioSpace(node.getAbsolutePosition());
			panner.positionX.value = x;
			panner.positionY.value = y;
			panner.positionZ.value = z;
		}
	}

	/** Beyond this distance, a "linear" sound is silent, and the volume of others stays the same. */
	get maxDistance(): number {
		return this._maxDistance;
	}

	set maxDistance(distance: number) {
		this._maxDistance = distance;
		this._apply();
	}

	/** "HRTF" simulates how ears perceive direction; "equalpower" only distributes the sound between left and right. */
	get panningModel(): PanningModelType {
		return this._panningModel;
	}

	set panningModel(model: PanningModelType) {
		this._panningModel = model;
		this._apply();
	}

	get distanceModel(): DistanceModelType {
		return this._distanceModel;
	}

	set distanceModel(model: DistanceModelType) {
		this._distanceModel = model;
		this._apply();
	}

	private _apply(): void {
		const { panner } = this;
		if (!panner) {
			return;
		}
		panner.panningModel = this._panningModel;
		panner.distanceModel = this._distanceModel;
		// The browser doesn't accept 0.
		panner.maxDistance = Math.max(1e-3, this._maxDistance);
		panner.refDistance = this._distanceModel === "linear" ? Math.min(fullStrength, panner.maxDistance / 2) : fullStrength;
	}

	dispose(): void {
		this._stop();
		this.panner?.disconnect();
		this._node = null;
	}
}
