// World matrices without "dirty" flags: each node stores the values from which its matrix was computed, and compares them with
// the current ones. Ten thousand comparisons take less than a millisecond, because the numbers of successively created nodes are
// adjacent in one block of memory.

import { Matrix } from "../maths/matrix.ts";
import type { Node } from "./node.ts";

interface Triple {
	x: number;
	y: number;
	z: number;
}

/** Position, rotation (Euler or quaternion), scaling. */
const seenValues = 10;
const numbersPerNode = 16 + seenValues;
const nodesPerBlock = 128;

let block = new Float64Array(0);
let nextInBlock = 0;

export class WorldMatrix {
	readonly matrix: Matrix;
	/** The matrix begins at `at`, and the values from which it was computed at `seenAt`. */
	readonly numbers: Float64Array;
	readonly at: number;
	readonly seenAt: number;
	/** Increases whenever `matrix` changes. 0: not computed yet. */
	version = 0;
	parent: Node | null = null;
	parentVersion = 0;
	/** The last pass in which this matrix was checked. */
	pass = 0;
	isFrozen = false;

	constructor() {
		if (nextInBlock + numbersPerNode > block.length) {
			block = new Float64Array(nodesPerBlock * numbersPerNode);
			nextInBlock = 0;
		}
		this.matrix = new Matrix(new Float64Array(block.buffer, nextInBlock * 8, 16));
		this.numbers = block;
		this.at = nextInBlock;
		this.seenAt = nextInBlock + 16;
		nextInBlock += numbersPerNode;
	}

	/** Returns whether `matrix` was computed from exactly these values. If not, stores them, and the caller must compute it again. */
	isMadeOf(parent: Node | null, parentVersion: number, position: Triple, rotation: Triple, rotationW: number, scaling: Triple): boolean {
		const haveChanged = this.takeValues(position, rotation, rotationW, scaling);
		if (!haveChanged && this.parentVersion === parentVersion && this.parent === parent && this.version !== 0) {
			return true;
		}
		this.parent = parent;
		this.parentVersion = parentVersion;
		return false;
	}

	/** Stores these values. Returns whether one of them has changed. */
	takeValues(position: Triple, rotation: Triple, rotationW: number, scaling: Triple): boolean {
		const { numbers: seen, seenAt: at } = this;
		if (
			seen[at] === position.x &&
			seen[at + 1] === position.y &&
			seen[at + 2] === position.z &&
			seen[at + 3] === rotation.x &&
			seen[at + 4] === rotation.y &&
			seen[at + 5] === rotation.z &&
			seen[at + 6] === rotationW &&
			seen[at + 7] === scaling.x &&
			seen[at + 8] === scaling.y &&
			seen[at + 9] === scaling.z
		) {
			return false;
		}
		seen[at] = position.x;
		seen[at + 1] = position.y;
		seen[at + 2] = position.z;
		seen[at + 3] = rotation.x;
		seen[at + 4] = rotation.y;
		seen[at + 5] = rotation.z;
		seen[at + 6] = rotationW;
		seen[at + 7] = scaling.x;
		seen[at + 8] = scaling.y;
		seen[at + 9] = scaling.z;
		return true;
	}
}

let currentPass = 0;

/** The pass of the present frame. Most nodes aren't checked before their matrix is read: nobody reads those of many. */
export let framePass = 0;

/** From now on, each matrix that is read is first checked for changes, once until the next frame. */
export function startFramePass(): number {
	framePass = ++currentPass;
	return framePass;
}

/** A pass for one node and its ancestors. */
export function startPass(): number {
	return ++currentPass;
}
