import { BufferAttribute, BufferGeometry, Sphere } from "three/webgpu";

/** The maximum size of a pool in vertices, since it is uploaded as a whole when it grows. */
const maxVertices = 2 ** 19;
const minVertices = 2 ** 12;

/** Vertices and triangles that are to be added to a pool. */
export interface PooledData {
	/** By the names under which shaders know them. */
	attributes: Map<string, { data: Float32Array; size: number }>;
	vertexCount: number;
	indices: ArrayLike<number> | null;
}

/** The range of a geometry in its pool. */
export interface PooledRange {
	firstVertex: number;
	vertexCount: number;
	firstIndex: number;
	indexCount: number;
}

/** Geometries with the same vertex attributes, one after the other in common buffers: one call can draw all of them. */
export class VertexPool {
	readonly drawn = new BufferGeometry();
	/** Increases when ranges have moved. */
	version = 0;
	private readonly ranges = new Set<PooledRange>();
	private vertexCount = 0;
	private indexCount = 0;
	private usedVertices = 0;

	constructor(attributes: PooledData["attributes"]) {
		// An empty sphere, so that three.js doesn't compute the bounds: they aren't used, and it would take long.
		this.drawn.boundingSphere = new Sphere();
		for (const [name, { size }] of attributes) {
			this.drawn.setAttribute(name, new BufferAttribute(new Float32Array(minVertices * size), size));
		}
		this.drawn.setIndex(new BufferAttribute(new Uint32Array(minVertices * 4), 1));
	}

	get isEmpty(): boolean {
		return this.ranges.size === 0;
	}

	hasRoomFor({ vertexCount }: PooledData): boolean {
		return this.usedVertices + vertexCount <= maxVertices || this.isEmpty;
	}

	add({ attributes, vertexCount, indices }: PooledData): PooledRange {
		const indexCount = indices?.length ?? vertexCount;
		const range = { firstVertex: this.vertexCount, vertexCount, firstIndex: this.indexCount, indexCount };
		if (range.firstVertex + vertexCount > maxVertices || this.vertexCount > this.usedVertices * 2 + minVertices) {
			this.closeGaps();
			range.firstVertex = this.vertexCount;
			range.firstIndex = this.indexCount;
		}
		this.reserve(range.firstVertex + vertexCount, range.firstIndex + indexCount);
		for (const [name, { data, size }] of attributes) {
			this.write(this.drawn.getAttribute(name) as BufferAttribute, data, range.firstVertex * size, vertexCount * size); // made above
		}
		const index = this.drawn.index!;
		for (let at = 0; at < indexCount; at++) {
			index.array[range.firstIndex + at] = (indices ? indices[at]! : at) + range.firstVertex;
		}
		sendRange(index, range.firstIndex, indexCount);
		this.vertexCount += vertexCount;
		this.indexCount += indexCount;
		this.usedVertices += vertexCount;
		this.ranges.add(range);
		return range;
	}

	private write(attribute: BufferAttribute, data: Float32Array, at: number, length: number): void {
		attribute.array.set(data.length === length ? data : data.subarray(0, length), at);
		sendRange(attribute, at, length);
	}

	remove(range: PooledRange): void {
		if (this.ranges.delete(range)) {
			this.usedVertices -= range.vertexCount;
		}
	}

	private reserve(vertexCount: number, indexCount: number): void {
		const { attributes, index } = this.drawn;
		const capacity = attributes.position!.count;
		if (vertexCount > capacity) {
			for (const name of Object.keys(attributes)) {
				this.drawn.setAttribute(name, enlarge(this.drawn.getAttribute(name) as BufferAttribute, Math.max(vertexCount, capacity * 2))); // made above
			}
		}
		if (indexCount > index!.count) {
			this.drawn.setIndex(enlarge(index!, Math.max(indexCount, index!.count * 2)));
		}
	}

	/** Moves all geometries to the front, over the gaps left by removed ones. */
	private closeGaps(): void {
		const { attributes, index } = this.drawn;
		this.vertexCount = this.indexCount = 0;
		for (const range of this.ranges) {
			const { firstVertex, vertexCount, firstIndex, indexCount } = range;
			for (const { array, itemSize } of Object.values(attributes)) {
				(array as Float32Array).copyWithin(this.vertexCount * itemSize, firstVertex * itemSize, (firstVertex + vertexCount) * itemSize); // made above
			}
			for (let at = 0; at < indexCount; at++) {
				index!.array[this.indexCount + at] = index!.array[firstIndex + at]! - firstVertex + this.vertexCount;
			}
			range.firstVertex = this.vertexCount;
			range.firstIndex = this.indexCount;
			this.vertexCount += vertexCount;
			this.indexCount += indexCount;
		}
		for (const attribute of [...(Object.values(attributes) as BufferAttribute[]), index!]) {
			attribute.clearUpdateRanges();
			attribute.addUpdateRange(0, attribute === index ? this.indexCount : this.vertexCount * attribute.itemSize);
			attribute.needsUpdate = true;
		}
		this.version++;
	}

	dispose(): void {
		this.drawn.dispose();
	}
}

/** Neighbouring ranges are uploaded together, since a model may contain hundreds of geometries. */
function sendRange(attribute: BufferAttribute, start: number, count: number): void {
	const last = attribute.updateRanges.at(-1);
	if (last && last.start + last.count === start) {
		last.count += count;
	} else {
		attribute.addUpdateRange(start, count);
	}
	attribute.needsUpdate = true;
}

function enlarge(attribute: BufferAttribute, count: number): BufferAttribute {
	const { array, itemSize } = attribute;
	const larger = new (array.constructor as new (length: number) => Float32Array)(count * itemSize); // of the same kind
	larger.set(array);
	attribute.dispose();
	return new BufferAttribute(larger, itemSize);
}
