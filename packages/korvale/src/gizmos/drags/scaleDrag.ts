import type { Vector3 } from "../../maths/vector3.ts";
import type { Ray } from "../../picking/index.ts";
import type { Node } from "../../scene/node.ts";
import type { Drag } from "../gizmo.ts";
import { clean, snap } from "./rayMaths.ts";

export interface Scaled {
	scaling: Vector3;
}

export interface ScaleSteps {
	step: number;
	/** Adds steps to the scale. Otherwise, the scale is multiplied by 1 plus the steps. */
	isIncremental: boolean;
}

/** Dragging never scales a node to 0, or turns it inside out. */
const minScale = 1e-3;

export class ScaleDrag implements Drag {
	private readonly _before: Vector3;
	private _written: Vector3;

	constructor(
		private readonly _node: Node & Scaled,
		private readonly _axes: readonly ("x" | "y" | "z")[],
		/** The factor for the current pointer position; 1 where it was pressed. */
		private readonly _readFactor: (ray: Ray) => number | null,
		private readonly _steps: () => ScaleSteps,
	) {
		this._before = _node.scaling.clone();
		this._written = this._before.clone();
	}

	apply(ray: Ray): boolean {
		const factor = this._readFactor(ray);
		if (factor === null) {
			return false;
		}
		const target = this._before.clone();
		for (const axis of this._axes) {
			target[axis] = this._stretch(this._before[axis], factor);
		}
		if (target.equals(this._written)) {
			return false;
		}
		this._written = target;
		this._node.scaling.copyFrom(target);
		return true;
	}

	private _stretch(before: number, factor: number): number {
		const { step, isIncremental } = this._steps();
		const sign = before < 0 ? -1 : 1;
		const size = Math.abs(before);
		const stretched = isIncremental ? size + snap(size * (factor - 1), step) : size * (1 + snap(factor - 1, step));
		const min = step > 0 && isIncremental ? Math.min(size, step) : Math.min(size, minScale);
		return clean(sign * Math.max(stretched, min || minScale));
	}

	restore(): void {
		this._node.scaling.copyFrom(this._before);
	}
}
