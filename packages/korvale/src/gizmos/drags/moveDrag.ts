/*
 * Moves a node with the pointer. The constructor records the position, the first measurements and
 * the way into the parent's space; `apply` turns the difference from those measurements into a new
 * position, and `restore` goes back to the recorded one.
 */
import { Matrix } from "../../maths/matrix.ts";
import { Vector3 } from "../../maths/vector3.ts";
import type { Ray } from "../../picking/index.ts";
import type { Node } from "../../scene/node.ts";
import type { Drag } from "../gizmo.ts";
import { clean, snap } from "./rayMaths.ts";

export interface Positioned {
	position: Vector3;
}

/** Moves a node by the distances that `measure` computes from the pointer, along each of `axes` in world space. */
export class MoveDrag implements Drag {
	private readonly _before: Vector3;
	private readonly _start: (number | null)[];
	private readonly _intoParent: Matrix;
	/** The position that this drag has set last. */
	private readonly _written: Vector3;

	constructor(
		private readonly _node: Node & Positioned,
		private readonly _axes: Vector3[],
		private readonly _measure: (ray: Ray) => (number | null)[],
		private readonly _step: () => number,
		ray: Ray,
	) {
		this._before = _node.position.clone();
		this._written = this._before.clone();
		this._start = _measure(ray);
		this._intoParent = _node.parent?.getWorldMatrix().inverse() ?? new Matrix();
	}

	apply(ray: Ray): boolean {
		const now = this._measure(ray);
		const offset = Vector3.Zero();
		for (const [index, axis] of this._axes.entries()) {
			const [from, to] = [this._start[index]!, now[index]!];
			// One axis that can't be measured cancels the whole move, so the node never follows
			// along only some of its axes.
			if (from === null || to === null) {
				return false;
			}
			// Each axis snaps separately, by the distance moved and not by the position: from 0.3,
			// a pull of 1.2 with a step of 1 ends at 1.3.
			offset.addInPlace(axis.scale(snap(to - from, this._step())));
		}
		const local = Vector3.TransformDirection(offset, this._intoParent);
		// The full length is the scale for `clean`, so that on a long move, a component that is
		// tiny beside the others becomes 0.
		const length = local.length();
		const target = new Vector3(
			clean(this._before.x + clean(local.x, length)),
			clean(this._before.y + clean(local.y, length)),
			clean(this._before.z + clean(local.z, length)),
		);
		const { position } = this._node;
		if (target.equals(this._written)) {
			return false;
		}
		// Snapping may have moved the node since, so that offset is kept.
		const shift = position.subtract(this._written);
		// Must follow the subtraction, which needs the old value: written 3, snapped to 3.2, a
		// target of 4 gives 4.2.
		this._written.copyFrom(target);
		position.copyFrom(target);
		if (shift.lengthSquared() > 0) {
			position.addInPlace(shift);
		}
		return true;
	}

	restore(): void {
		this._node.position.copyFrom(this._before);
	}
}
