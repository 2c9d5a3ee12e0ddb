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
	private _isLoop = false;
	/** It falls silent while its node is switched off, as a campfire does that is hidden. */
	private _endsWithNode = false;
	private _isHeard = true;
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

	/** The sound begins to play. */
	begin(isLoop: boolean): void {
		this._isLoop = isLoop;
		this._endsWithNode = false;
		this._update();
	}

	private _followNode(isOn: boolean): void {
		// A loop that begins while its node is off is meant to be heard.
		this._endsWithNode ||= this._isLoop && isOn;
		const isHeard = isOn || !this._endsWithNode;
		if (isHeard !== this._isHeard) {
			this._isHeard = isHeard;
			isHeard ? this.panner!.connect(this.panner!.context.destination) : this.panner!.disconnect();
		}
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
			this._followNode(node.isEnabled());
		}
	}

	dispose(): void {
		this._stop();
		this.panner?.disconnect();
		this._node = null;
	}
}
