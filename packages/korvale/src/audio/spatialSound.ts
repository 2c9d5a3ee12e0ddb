import type { TransformNode } from "../scene/transformNode.ts";
import type { AudioOutput } from "./audioOutput.ts";
import { toAudioSpace } from "./sceneListener.ts";

/** Up to this distance, in units, a sound has its full volume. */
const fullStrength = 100;

/** The position of a sound, and how its volume depends on the distance. Changes are heard from the next frame on. */
export class SpatialSound {
	/** Null where there is no audio. */
	readonly panner: PannerNode | null;
	/** Beyond this distance, a "linear" sound is silent, and the volume of others stays the same. */
	maxDistance = 1000;
	/** "HRTF" simulates how ears perceive direction; "equalpower" only distributes the sound between left and right. */
	panningModel: PanningModelType = "equalpower";
	distanceModel: DistanceModelType = "linear";
	private _node: TransformNode | null = null;
	private readonly _stop: () => void;

	constructor(output: AudioOutput | null) {
		this.panner = output?.context.createPanner() ?? null;
		this.panner?.connect(output!.context.destination);
		this._stop = output?.follow(() => this._update()) ?? (() => {});
		Object.defineProperties(this, { panner: { enumerable: false }, _node: { enumerable: false } });
	}

	/** From now on, the sound has the position of this node. */
	attach(node: TransformNode | null): void {
		this._node = node;
		this._update();
	}

	private _update(): void {
		const { _node: node, panner } = this;
		if (!panner) {
			return;
		}
		panner.panningModel = this.panningModel;
		panner.distanceModel = this.distanceModel;
		// The browser doesn't accept 0.
		panner.maxDistance = Math.max(1e-3, this.maxDistance);
		panner.refDistance = this.distanceModel === "linear" ? Math.min(fullStrength, panner.maxDistance / 2) : fullStrength;
		if (node && !node.isDisposed()) {
			const [x, y, z] = toAudioSpace(node.getAbsolutePosition());
			panner.positionX.value = x;
			panner.positionY.value = y;
			panner.positionZ.value = z;
		}
	}

	dispose(): void {
		this._stop();
		this.panner?.disconnect();
		this._node = null;
	}
}
