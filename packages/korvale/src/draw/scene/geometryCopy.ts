import { BufferAttribute, BufferGeometry, Sphere } from "three/webgpu";
import type { Geometry } from "../../meshes/index.ts";
import type { DrawnRange } from "./drawList.ts";
import type { PooledRange, VertexPool } from "./vertexPool.ts";

/** The names of a geometry's vertex kinds in shaders. */
const attributeNames: Record<string, string> = {
	position: "position",
	normal: "normal",
	tangent: "tangent",
	uv: "uv",
	uv2: "uv1",
	uv3: "uv2",
	uv4: "uv3",
	uv5: "uv4",
	uv6: "uv5",
	color: "color",
	matricesIndices: "bones",
	matricesWeights: "boneWeights",
	matricesIndicesExtra: "bonesExtra",
	matricesWeightsExtra: "boneWeightsExtra",
};

export interface VertexPart {
	data: Float32Array;
	size: number;
	/** Of the live array. */
	version: number;
}

/** The vertex attributes of a geometry under the names that shaders know, without those that can't be drawn. */
export function readVertices(geometry: Geometry, known?: ReadonlyMap<string, { version: number }>): Map<string, VertexPart | null> {
	const result = new Map<string, VertexPart | null>();
	for (const [kind, name] of Object.entries(attributeNames)) {
		const source = geometry.getVertexBuffer(kind);
		// Data that doesn't go with the positions would let the GPU read past its end.
		if (!source || source.data.length === 0 || source.data.length / source.size < geometry.getTotalVertices()) {
			continue;
		}
		const { data, size, version } = source;
		if (known?.get(name)?.version === version) {
			result.set(name, null);
			continue;
		}
		// Colours always have an alpha and tangents a side, so that shaders needn't ask.
		const isShort = size === 3 && (name === "color" || name === "tangent");
		result.set(name, isShort ? { data: addFourth(data), size: 4, version } : { data, size, version });
	}
	return result;
}

function addFourth(data: Float32Array): Float32Array {
	const result = new Float32Array((data.length / 3) * 4).fill(1);
	for (let from = 0, to = 0; from < data.length; from += 3, to += 4) {
		result[to] = data[from]!;
		result[to + 1] = data[from + 1]!;
		result[to + 2] = data[from + 2]!;
	}
	return result;
}

/** A geometry on the GPU. */
export interface GeometryCopy {
	/** The geometry of which it was made. */
	readonly geometry: Geometry;
	/** The geometry's version that it shows. */
	readonly seenVersion: number;
	/** The geometry that is drawn, which may contain others, too. */
	readonly drawn: BufferGeometry;
	readonly firstVertex: number;
	/** Counts up when its ranges have moved. */
	readonly version: number;
	readonly isDisposed: boolean;
	/** Meshes that show it. */
	users: number;
	/** Frames in a row without any. */
	idleFrames: number;
	/** Uploads changes. */
	update(): void;
	has(name: string): boolean;
	/** The range of a part of the geometry's triangles in `drawn`. */
	find(start: number, count: number): DrawnRange;
	dispose(): void;
}

/** A geometry in a shared pool. It has the state at the time when it was added, and never changes. */
export class PooledGeometryCopy implements GeometryCopy {
	readonly geometry: Geometry;
	readonly seenVersion: number;
	isDisposed = false;
	users = 0;
	idleFrames = 0;
	private readonly pool: VertexPool;
	private readonly range: PooledRange;

	constructor(geometry: Geometry, pool: VertexPool, range: PooledRange) {
		this.geometry = geometry;
		this.seenVersion = geometry.version;
		this.pool = pool;
		this.range = range;
	}

	get drawn(): BufferGeometry {
		return this.pool.drawn;
	}

	get firstVertex(): number {
		return this.range.firstVertex;
	}

	get version(): number {
		return this.pool.version;
	}

	update(): void {}

	has(name: string): boolean {
		return this.drawn.hasAttribute(name);
	}

	find(start: number, count: number): DrawnRange {
		const { firstIndex, indexCount } = this.range;
		const first = Math.min(start, indexCount);
		return { first: firstIndex + first, count: Math.min(count, indexCount - first) };
	}

	dispose(): void {
		this.isDisposed = true;
		this.pool.remove(this.range);
	}
}

/** A geometry with buffers of its own, which is updated after changes. */
export class OwnGeometryCopy implements GeometryCopy {
	readonly geometry: Geometry;
	readonly drawn = new BufferGeometry();
	readonly firstVertex = 0;
	users = 0;
	idleFrames = 0;
	isDisposed = false;
	seenVersion = -1;
	version = 0;
	protected readonly versions = new Map<string, { version: number }>();
	private seenIndices = -1;

	constructor(geometry: Geometry) {
		this.geometry = geometry;
		// An empty sphere, so that three.js doesn't compute the bounds: they aren't used, and it would take long.
		this.drawn.boundingSphere = new Sphere();
	}

	/** A new copy is empty until then. */
	update(): void {
		const { geometry, drawn, versions } = this;
		if (this.seenVersion === geometry.version) {
			return;
		}
		this.seenVersion = geometry.version;
		const parts = readVertices(geometry, versions);
		for (const name of versions.keys()) {
			if (!parts.has(name)) {
				this.removePart(name);
			}
		}
		for (const [name, part] of parts) {
			if (part) {
				this.setPart(name, part);
			}
		}
		if (this.seenIndices !== geometry.indicesVersion) {
			this.seenIndices = geometry.indicesVersion;
			drawn.index?.dispose();
			const indices = geometry.getIndices();
			drawn.setIndex(indices ? new BufferAttribute(indices, 1) : null);
			this.version++;
		}
	}

	protected removePart(name: string): void {
		(this.drawn.getAttribute(name) as BufferAttribute).dispose(); // made below
		this.drawn.deleteAttribute(name);
		this.version++;
		this.versions.delete(name);
	}

	protected setPart(name: string, { data, size, version }: VertexPart): void {
		const present = this.drawn.getAttribute(name) as BufferAttribute | undefined; // made here
		this.versions.set(name, { version });
		if (present && present.itemSize === size && present.array.length === data.length) {
			present.array = data;
			present.needsUpdate = true;
			return;
		}
		present?.dispose();
		this.drawn.setAttribute(name, new BufferAttribute(data, size));
		this.version++;
	}

	has(name: string): boolean {
		return this.drawn.hasAttribute(name);
	}

	find(start: number, count: number): DrawnRange {
		const total = this.drawn.index?.count ?? this.drawn.getAttribute("position")?.count ?? 0;
		const first = Math.min(start, total);
		return { first, count: Math.min(count, total - first) };
	}

	dispose(): void {
		this.isDisposed = true;
		this.drawn.dispose();
	}
}
