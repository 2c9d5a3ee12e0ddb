/*
 * Turns mesh primitives into engine geometries, their morph targets into shapes with absolute
 * values, and instancing attributes into matrices. The numbers come through the accessor reader.
 * For a geometry they are checked first, then the indices become a plain list, and only then are
 * missing normals computed from that list. Morph targets are added to the data of a finished
 * geometry, so read has to come before readMorphTargets.
 */
import { Geometry, Matrix, MorphTarget, MorphTargetManager, Quaternion, type Scene, Vector3, VertexData } from "korvale";
import type { AccessorReader } from "./accessors.ts";
import type { GltfMesh, GltfPrimitive } from "./gltfTypes.ts";

/**
 * Attributes without a row here aren't loaded, though their number of entries is still checked.
 * The values are field names of VertexData, which _readData assigns to by key.
 */
const attributes = {
	POSITION: "positions",
	NORMAL: "normals",
	TANGENT: "tangents",
	TEXCOORD_0: "uvs",
	TEXCOORD_1: "uvs2",
	TEXCOORD_2: "uvs3",
	TEXCOORD_3: "uvs4",
	TEXCOORD_4: "uvs5",
	TEXCOORD_5: "uvs6",
	COLOR_0: "colors",
	JOINTS_0: "matricesIndices",
	WEIGHTS_0: "matricesWeights",
	JOINTS_1: "matricesIndicesExtra",
	WEIGHTS_1: "matricesWeightsExtra",
} as const;

/**
 * The values are the format's own mode numbers. Their order matters too: _readData takes
 * everything from triangles upwards as a surface that needs normals.
 */
export const drawnAs = { points: 0, lines: 1, lineLoop: 2, lineStrip: 3, triangles: 4, triangleStrip: 5, triangleFan: 6 } as const;

/** Strips and fans as separate triangles or lines. */
function listIndices(mode: number, indices: Uint32Array): Uint32Array {
	const list: number[] = [];
	// Wraps around, which closes a loop: of the indices 5 6 7, at(3) is 5 again.
	const at = (index: number) => indices[index % indices.length]!;
	const count = indices.length;
	switch (mode) {
		case drawnAs.lineLoop:
		case drawnAs.lineStrip:
			// Three indices give two lines as a strip but three as a loop, whose last line runs
			// back to the start.
			for (let index = 0; index < count - (mode === drawnAs.lineStrip ? 1 : 0); index++) {
				list.push(at(index), at(index + 1));
			}
			return Uint32Array.from(list);
		case drawnAs.triangleStrip:
			// Indices 0 1 2 3 give 0 1 2 and then 2 1 3. Fewer than three give an empty list.
			for (let index = 0; index + 2 < count; index++) {
				// Every second one has the opposite winding.
				list.push(at(index + (index % 2)), at(index + 1 - (index % 2)), at(index + 2));
			}
			return Uint32Array.from(list);
		case drawnAs.triangleFan:
			// Indices 0 1 2 3 give 0 1 2 and 0 2 3: the first one is a corner of each triangle.
			for (let index = 1; index + 1 < count; index++) {
				list.push(at(0), at(index), at(index + 1));
			}
			return Uint32Array.from(list);
		// Points, separate lines and separate triangles are lists already. The caller gets the
		// same array, not a copy.
		default:
			return indices;
	}
}

export class GeometryReader {
	/** Nodes that show the same mesh share its geometry. */
	private readonly _geometries = new Map<GltfPrimitive, Geometry>();

	constructor(
		private readonly _accessors: AccessorReader,
		private readonly _scene: Scene,
	) {}

	read(primitive: GltfPrimitive, id: string): Geometry {
		// The key is the primitive object itself. A later call gets the first geometry, and its
		// own id has no effect.
		const known = this._geometries.get(primitive);
		if (known) {
			return known;
		}
		const data = this._readData(primitive);
		const geometry = new Geometry(id, this._scene, data);
		this._geometries.set(primitive, geometry);
		return geometry;
	}

	private _readData(primitive: GltfPrimitive): VertexData {
		const data = new VertexData();
		for (const [name, field] of Object.entries(attributes)) {
			const accessor = primitive.attributes?.[name];
			if (accessor !== undefined) {
				data[field] = this._accessors.readFloats(accessor);
			}
		}
		// Refuses NaN and infinities before normals are computed from the positions.
		for (let at = 0; at < (data.positions?.length ?? 0); at++) {
			if (!Number.isFinite(data.positions![at])) {
				throw new Error("a vertex of a mesh has an invalid position");
			}
		}
		// Without positions this is 0, so any other attribute that has entries fails the check
		// below.
		const vertexCount = (data.positions?.length ?? 0) / 3;
		for (const [name, accessor] of Object.entries(primitive.attributes ?? {})) {
			if (this._accessors.getCount(accessor) !== vertexCount) {
				throw new Error(`a mesh has ${vertexCount} vertices, but ${this._accessors.getCount(accessor)} entries of ${name}`);
			}
		}
		const mode = primitive.mode ?? drawnAs.triangles;
		// Without indices the vertices are drawn in order, 0 1 2 and so on, and strips and fans
		// are still expanded from that.
		const indices =
			primitive.indices === undefined
				? Uint32Array.from({ length: vertexCount }, (_, index) => index)
				: this._accessors.readIndices(primitive.indices);
		// Stays -1 for an empty list, which passes even with no vertices. The check has to precede
		// ComputeNormals, which looks up positions by these indices.
		let highest = -1;
		for (let at = 0; at < indices.length; at++) {
			highest = Math.max(highest, indices[at]!);
		}
		if (highest >= vertexCount) {
			throw new Error(`a mesh of ${vertexCount} vertices refers to vertex ${highest}`);
		}
		data.indices = listIndices(mode, indices);
		// Points and lines stay without normals. The expanded list is used, so strips and fans are
		// already triangles here.
		if (!data.normals && mode >= drawnAs.triangles && data.positions) {
			const normals = new Float32Array(vertexCount * 3);
			VertexData.ComputeNormals(data.positions, data.indices, normals);
			// The format's triangles have the opposite winding to the engine's own.
			data.normals = normals.map((value) => -value);
		}
		return data;
	}

	/** Absolute positions instead of the format's differences. Null for a mesh that has none. */
	readMorphTargets(mesh: GltfMesh, primitive: GltfPrimitive, geometry: Geometry, weights: number[], id: string): MorphTargetManager | null {
		const { targets } = primitive;
		if (!targets?.length) {
			return null;
		}
		const names = (mesh.extras as { targetNames?: string[] } | undefined)?.targetNames;
		const manager = new MorphTargetManager(this._scene);
		for (const [index, target] of targets.entries()) {
			// A target without a weight starts at 0, one without a name is called by its position.
			const morph = new MorphTarget(names?.[index] ?? `target${index}`, weights[index] ?? 0, this._scene);
			morph.id = `${id}/target${index}`;
			morph.positions = this._addTo(geometry, "position", target.POSITION);
			morph.normals = this._addTo(geometry, "normal", target.NORMAL);
			morph.tangents = this._addTo(geometry, "tangent", target.TANGENT);
			morph.uvs = this._addTo(geometry, "uv", target.TEXCOORD_0);
			manager.addTarget(morph);
		}
		return manager;
	}

	/** Tangents have a fourth number that no shape changes. */
	private _addTo(geometry: Geometry, kind: string, accessor: number | undefined): Float32Array | null {
		const base = geometry.getVerticesData(kind, false);
		// Differences need something to be added to: a kind that the geometry lacks is left out.
		if (accessor === undefined || !base) {
			return null;
		}
		const differences = this._accessors.readFloats(accessor);
		const [size, baseSize] = [this._accessors.getItemSize(accessor), geometry.getElementSize(kind)];
		// Compares vertices, not numbers: 6 differences of size 3 match 8 tangent numbers of size
		// 4, two vertices each.
		if (differences.length / size !== base.length / baseSize) {
			throw new Error("a morph target has another number of vertices than its mesh");
		}
		const shape = new Float32Array(differences.length);
		// The two positions advance by their own sizes. For the second vertex's tangent, at is 3
		// and from is 4, which skips the fourth number.
		for (let at = 0, from = 0; at < shape.length; at += size, from += baseSize) {
			for (let part = 0; part < size; part++) {
				shape[at + part] = base[from + part]! + differences[at + part]!;
			}
		}
		return shape;
	}

	/** Transforms of a mesh that is drawn many times at one node. */
	readInstances(instancing: { attributes?: Record<string, number> }): Matrix[] {
		const read = (name: string) => {
			const accessor = instancing.attributes?.[name];
			return accessor === undefined ? null : this._accessors.readFloats(accessor);
		};
		const [positions, rotations, scalings] = [read("TRANSLATION"), read("ROTATION"), read("SCALE")];
		// Six position numbers make two instances. Rotations decide only when the first part gives
		// 0: eight of their numbers make two as well. Without attributes the list is empty.
		const count = (positions?.length ?? scalings?.length ?? 0) / 3 || (rotations?.length ?? 0) / 4;
		return Array.from({ length: count }, (_, index) =>
			Matrix.Compose(
				scalings ? Vector3.FromArray(scalings, index * 3) : Vector3.One(),
				rotations ? Quaternion.FromArray(rotations, index * 4) : Quaternion.Identity(),
				positions ? Vector3.FromArray(positions, index * 3) : Vector3.Zero(),
			),
		);
	}
}
