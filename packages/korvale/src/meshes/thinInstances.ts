import { Matrix } from "../maths/matrix.ts";
import { addMovedBox, clearExtent } from "./extent.ts";

/** Many instances of one mesh that have nothing of their own but a transform, relative to the mesh. */
export class ThinInstances {
	/** 16 numbers each, with room for more than `count`. */
	matrices = new Float32Array(0);
	count = 0;
	/** Counts up with every change. */
	version = 0;

	/** Gives the index of the first one added. */
	add(matrices: Matrix[]): number {
		const first = this.count;
		this.count += matrices.length;
		if (this.count * 16 > this.matrices.length) {
			const larger = new Float32Array(Math.max(this.count, this.matrices.length / 8) * 16);
			larger.set(this.matrices);
			this.matrices = larger;
		}
		for (const [offset, matrix] of matrices.entries()) {
			this.matrices.set(matrix.m, (first + offset) * 16);
		}
		this.version++;
		return first;
	}

	set(index: number, matrix: Matrix): void {
		if (index < 0 || index >= this.count) {
			throw new RangeError(`There is no thin instance ${index}: the mesh has ${this.count}.`);
		}
		this.matrices.set(matrix.m, index * 16);
		this.version++;
	}

	get(index: number): Matrix {
		return Matrix.FromArray(this.matrices, index * 16);
	}

	getAll(): Matrix[] {
		return Array.from({ length: this.count }, (_, index) => this.get(index));
	}

	clone(): ThinInstances {
		const clone = new ThinInstances();
		clone.matrices = this.matrices.slice(0, this.count * 16);
		clone.count = this.count;
		return clone;
	}

	/** The box around all instances of a box. */
	measureExtent(box: ArrayLike<number>): Float64Array {
		const extent = clearExtent(new Float64Array(6));
		for (let index = 0; index < this.count; index++) {
			addMovedBox(extent, box, 0, this.matrices, index * 16);
		}
		return extent;
	}
}
