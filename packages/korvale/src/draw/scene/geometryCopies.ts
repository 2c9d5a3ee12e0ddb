import type { Geometry } from "../../meshes/index.ts";
import { GeometryCopy } from "./geometryCopy.ts";
import { SeparateGeometryCopy } from "./separateGeometryCopy.ts";

interface Entry {
	copy: GeometryCopy;
	/** Of the geometry, when it got this copy. */
	version: number;
	/** Others that look the same use it too, so it must not follow a change of this one. */
	isCommon: boolean;
}

/** Larger ones are worth a copy of their own, and comparing them would take long. */
const mostCommonNumbers = 30_000;

/** Geometries on the graphics card. Small ones of equal content share a copy: boxes made one by one are drawn as one. */
export class GeometryCopies {
	private entries = new WeakMap<Geometry, Entry>();
	private readonly separate = new WeakMap<Geometry, GeometryCopy>();
	private readonly common = new Map<string, GeometryCopy>();
	private readonly all = new Set<GeometryCopy>();

	get(geometry: Geometry): GeometryCopy {
		const known = this.entries.get(geometry);
		if (known && !known.copy.isDisposed) {
			if (!known.isCommon) {
				known.copy.update();
				return known.copy;
			}
			if (known.version === geometry.version) {
				return known.copy;
			}
		}
		// One that has changed before is likely to change again: it gets a copy that follows.
		const isCommon = !known && countNumbers(geometry) <= mostCommonNumbers;
		const copy = isCommon ? this.getCommon(geometry) : this.add(geometry);
		this.entries.set(geometry, { copy, version: geometry.version, isCommon });
		return copy;
	}

	/** With vertices of its own for each triangle. */
	getSeparate(geometry: Geometry): GeometryCopy {
		let copy = this.separate.get(geometry);
		if (!copy || copy.isDisposed) {
			copy = new SeparateGeometryCopy(geometry);
			this.separate.set(geometry, copy);
			this.all.add(copy);
		}
		copy.update();
		return copy;
	}

	private getCommon(geometry: Geometry): GeometryCopy {
		const key = sumUp(geometry);
		let copy = this.common.get(key);
		if (!copy || copy.isDisposed || !isEqual(copy.geometry, geometry, copy.seenVersion)) {
			copy = this.add(geometry);
			this.common.set(key, copy);
		}
		return copy;
	}

	private add(geometry: Geometry): GeometryCopy {
		const copy = new GeometryCopy(geometry);
		copy.update();
		this.all.add(copy);
		return copy;
	}

	/** Frees what no group draws any more. */
	sweep(): void {
		for (const copy of this.all) {
			if (copy.users === 0) {
				copy.dispose();
				this.all.delete(copy);
			}
		}
		if (this.common.size > this.all.size * 2 + 100) {
			for (const [key, copy] of this.common) {
				if (copy.isDisposed) {
					this.common.delete(key);
				}
			}
		}
	}

	dispose(): void {
		for (const copy of this.all) {
			copy.dispose();
		}
		this.all.clear();
		this.common.clear();
		this.entries = new WeakMap();
	}
}

function countNumbers(geometry: Geometry): number {
	let count = geometry.getTotalIndices();
	for (const kind of geometry.getVerticesDataKinds()) {
		count += geometry.getVertexBuffer(kind)!.data.length;
	}
	return count;
}

const float = new Float32Array(1);
const bits = new Uint32Array(float.buffer);

/** A short text that is equal for equal content, and nearly never for other. */
function sumUp(geometry: Geometry): string {
	let key = "";
	for (const kind of geometry.getVerticesDataKinds()) {
		const { data, size } = geometry.getVertexBuffer(kind)!;
		let sum = 2166136261;
		for (let index = 0; index < data.length; index++) {
			float[0] = data[index]!;
			sum = Math.imul(sum ^ bits[0]!, 16777619);
		}
		key += `${kind}${size}:${data.length}:${sum};`;
	}
	let sum = 2166136261;
	for (const index of geometry.getIndices() ?? []) {
		sum = Math.imul(sum ^ index, 16777619);
	}
	return `${key}${geometry.getTotalIndices()}:${sum}`;
}

/** `version`: the copy was made of this one; if `a` has changed since, its content is no longer the copy's. */
function isEqual(a: Geometry, b: Geometry, version: number): boolean {
	if (a === b) {
		return a.version === version;
	}
	const kinds = b.getVerticesDataKinds();
	return (
		a.version === version &&
		kinds.every((kind) => isSameData(a.getVertexBuffer(kind)?.data, b.getVertexBuffer(kind)?.data)) &&
		isSameData(a.getIndices() ?? [], b.getIndices() ?? [])
	);
}

function isSameData(a: ArrayLike<number> | undefined, b: ArrayLike<number> | undefined): boolean {
	if (!a || !b || a.length !== b.length) {
		return false;
	}
	for (let index = 0; index < a.length; index++) {
		if (a[index] !== b[index]) {
			return false;
		}
	}
	return true;
}
