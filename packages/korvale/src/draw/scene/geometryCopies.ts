import type { Geometry } from "../../meshes/index.ts";
import { type GeometryCopy, OwnGeometryCopy, PooledGeometryCopy, readVertices, type VertexPart } from "./geometryCopy.ts";
import { SeparateGeometryCopy } from "./separateGeometryCopy.ts";
import { VertexPool } from "./vertexPool.ts";

interface Entry {
	copy: GeometryCopy;
	/** Of the geometry, when it got this copy. */
	version: number;
	/** The copy belongs to this geometry alone, and follows its changes. */
	isOwn: boolean;
}

/** Geometries with more numbers are only equal if they lie in the same memory: to compare them would take long. */
const maxComparedNumbers = 30_000;
/** Larger geometries get a draw call of their own, and aren't copied into a pool. */
const maxPooledVertices = 2 ** 15;
/** Unused geometries are kept for this many frames, since levels of detail alternate. */
const maxIdleFrames = 120;

/**
 * The geometries on the GPU. Small and medium ones are stored in common pools, so that they can be drawn together. Those with equal
 * contents share one copy, as far as that can be told quickly.
 */
export class GeometryCopies {
	private entries = new WeakMap<Geometry, Entry>();
	private readonly separate = new WeakMap<Geometry, GeometryCopy>();
	private readonly common = new Map<string, GeometryCopy>();
	/** By their vertex attributes. The last one takes what comes. */
	private readonly pools = new Map<string, VertexPool[]>();
	private readonly all = new Set<GeometryCopy>();

	get(geometry: Geometry): GeometryCopy {
		const known = this.entries.get(geometry);
		if (known && !known.copy.isDisposed) {
			if (known.isOwn) {
				known.copy.update();
				return known.copy;
			}
			if (known.version === geometry.version) {
				return known.copy;
			}
		}
		// A geometry that has changed once is likely to change again, so it gets a copy that can be updated.
		const isNew = !known || known.version === geometry.version;
		const copy = isNew ? this.getCommon(geometry) : this.add(new OwnGeometryCopy(geometry));
		this.entries.set(geometry, { copy, version: geometry.version, isOwn: !isNew });
		return copy;
	}

	/** With vertices of its own for each triangle. */
	getSeparate(geometry: Geometry): GeometryCopy {
		let copy = this.separate.get(geometry);
		if (!copy || copy.isDisposed) {
			copy = new SeparateGeometryCopy(geometry);
			this.separate.set(geometry, copy);
		}
		return this.add(copy);
	}

	private getCommon(geometry: Geometry): GeometryCopy {
		const key = countNumbers(geometry) > maxComparedNumbers ? nameMemory(geometry) : sumUp(geometry);
		let copy = this.common.get(key);
		if (!copy || copy.isDisposed || !isEqual(copy.geometry, geometry, copy.seenVersion)) {
			copy = this.add(geometry.getTotalVertices() > maxPooledVertices ? new OwnGeometryCopy(geometry) : this.pool(geometry));
			this.common.set(key, copy);
		}
		return copy;
	}

	private pool(geometry: Geometry): GeometryCopy {
		const attributes = readVertices(geometry) as Map<string, VertexPart>; // all of them, when none is known
		const data = { attributes, vertexCount: geometry.getTotalVertices(), indices: geometry.getIndices() };
		const kind = [...attributes].map(([name, { size }]) => name + size).join();
		let pools = this.pools.get(kind);
		if (!pools) {
			pools = [];
			this.pools.set(kind, pools);
		}
		let pool = pools.find((pool) => pool.hasRoomFor(data));
		if (!pool) {
			pool = new VertexPool(attributes);
			pools.push(pool);
		}
		return new PooledGeometryCopy(geometry, pool, pool.add(data));
	}

	private add(copy: GeometryCopy): GeometryCopy {
		copy.update();
		this.all.add(copy);
		return copy;
	}

	/** Call it once in each frame: frees unused geometries. Returns whether some are still kept for a while. */
	sweep(): boolean {
		let hasFreed = false;
		let isKeeping = false;
		for (const copy of this.all) {
			copy.idleFrames = copy.users === 0 ? copy.idleFrames + 1 : 0;
			if (copy.idleFrames > maxIdleFrames) {
				copy.dispose();
				this.all.delete(copy);
				hasFreed = true;
			} else if (copy.idleFrames > 0) {
				isKeeping = true;
			}
		}
		if (hasFreed) {
			this.freeEmptyPools();
		}
		return isKeeping;
	}

	private freeEmptyPools(): void {
		for (const [kind, pools] of this.pools) {
			for (const pool of pools.filter(({ isEmpty }) => isEmpty)) {
				pool.dispose();
				pools.splice(pools.indexOf(pool), 1);
			}
			if (pools.length === 0) {
				this.pools.delete(kind);
			}
		}
		for (const [key, copy] of this.common) {
			if (copy.isDisposed) {
				this.common.delete(key);
			}
		}
	}

	dispose(): void {
		for (const copy of this.all) {
			copy.dispose();
		}
		this.all.clear();
		this.freeEmptyPools();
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

const memoryNames = new WeakMap<ArrayBufferLike, number>();
let lastMemory = 0;

/** Where its positions lie. Geometries from one file look at the same memory. */
function nameMemory(geometry: Geometry): string {
	const { buffer, byteOffset, length } = geometry.getVerticesData("position", false)!; // it has thousands
	const name = memoryNames.get(buffer) ?? ++lastMemory;
	memoryNames.set(buffer, name);
	return `${name} ${byteOffset} ${length}`;
}

const float = new Float32Array(1);
const bits = new Uint32Array(float.buffer);

/** A hash of the content. */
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

/** `version`: the version of which the copy was made. If `a` has changed since, the copy no longer has its content. */
function isEqual(a: Geometry, b: Geometry, version: number): boolean {
	if (a === b) {
		return a.version === version;
	}
	const kinds = b.getVerticesDataKinds();
	return (
		a.version === version &&
		kinds.every((kind) => isSameData(a.getVertexBuffer(kind)?.data, b.getVertexBuffer(kind)?.data)) &&
		isSameData(a.getIndices(), b.getIndices())
	);
}

type Numbers = Float32Array | Uint32Array | null | undefined;

function isSameData(a: Numbers, b: Numbers): boolean {
	if (!a || !b || a.length !== b.length) {
		return a === b;
	}
	if (a.buffer === b.buffer && a.byteOffset === b.byteOffset) {
		return true;
	}
	for (let index = 0; index < a.length; index++) {
		if (a[index] !== b[index]) {
			return false;
		}
	}
	return true;
}
