import { BufferAttribute } from "three/webgpu";
import type { Geometry } from "../../meshes/index.ts";

/** What the graphics card calls the vertex kinds of a geometry. */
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

interface AttributeCopy {
	version: number;
	attribute: BufferAttribute;
}

/** A geometry on the graphics card, shared by all groups that draw it. */
export class GeometryCopy {
	readonly geometry: Geometry;
	/** Groups that draw it. */
	users = 0;
	isDisposed = false;
	/** The geometry's version that it shows. */
	seenVersion = -1;
	/** Counts up when attributes were replaced by others, so that groups take them over. */
	version = 0;
	readonly attributes = new Map<string, AttributeCopy>();
	index: BufferAttribute | null = null;
	private seenIndices = -1;

	constructor(geometry: Geometry) {
		this.geometry = geometry;
	}

	/** Takes over what has changed; a new copy is empty until then. */
	update(): void {
		const { geometry } = this;
		if (this.seenVersion === geometry.version) {
			return;
		}
		this.seenVersion = geometry.version;
		for (const [kind, name] of Object.entries(attributeNames)) {
			this.updateAttribute(kind, name);
		}
		if (this.seenIndices !== geometry.indicesVersion) {
			this.seenIndices = geometry.indicesVersion;
			this.index?.dispose();
			const indices = geometry.getIndices();
			this.index = indices ? new BufferAttribute(indices, 1) : null;
			this.version++;
		}
	}

	private updateAttribute(kind: string, name: string): void {
		const source = this.geometry.getVertexBuffer(kind);
		const present = this.attributes.get(name);
		// Data that doesn't go with the positions would let the graphics card read past its end.
		const isWhole = source && source.data.length / source.size >= this.geometry.getTotalVertices();
		if (!source || source.data.length === 0 || !isWhole) {
			if (present) {
				present.attribute.dispose();
				this.attributes.delete(name);
				this.version++;
			}
			return;
		}
		if (present && present.version === source.version) {
			return;
		}
		// Colours always have an alpha and tangents a side, so that shaders needn't ask.
		const [data, size] =
			source.size === 3 && (name === "color" || name === "tangent") ? [addFourth(source.data), 4] : [source.data, source.size];
		if (present && present.attribute.itemSize === size && present.attribute.array.length === data.length) {
			present.attribute.array = data;
			present.attribute.needsUpdate = true;
			present.version = source.version;
			return;
		}
		present?.attribute.dispose();
		this.attributes.set(name, { version: source.version, attribute: new BufferAttribute(data, size) });
		this.version++;
	}

	has(name: string): boolean {
		return this.attributes.has(name);
	}

	dispose(): void {
		this.isDisposed = true;
		for (const { attribute } of this.attributes.values()) {
			attribute.dispose();
		}
		this.attributes.clear();
		this.index?.dispose();
		this.index = null;
	}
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
