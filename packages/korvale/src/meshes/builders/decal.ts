import { Matrix } from "../../maths/matrix.ts";
import { Quaternion } from "../../maths/quaternion.ts";
import { Vector3 } from "../../maths/vector3.ts";
import { trianglesOf } from "../../picking/meshTriangles.ts";
import type { TriangleBvh } from "../../picking/triangleBvh.ts";
import type { AbstractMesh } from "../abstractMesh.ts";
import { Mesh } from "../mesh.ts";
import { VertexData } from "../vertexData.ts";

export interface DecalOptions {
	/** Middle of the box, in the world. */
	position?: Vector3;
	/** The box looks against it; up when missing. */
	normal?: Vector3 | null;
	/** Width, height and depth of the box. */
	size?: Vector3;
	/** Radians about the normal. */
	angle?: number;
	/** The decal becomes a child of the source and follows it; else it stands in the world on its own. */
	localMode?: boolean;
	/** Keeps the source's texture coordinates instead of ones across the box. */
	captureUVS?: boolean;
	/** Leaves out what faces away from the box. */
	cullBackFaces?: boolean;
	/** Where the source stood when position and normal were taken, if that was elsewhere. The decal lies on it as it did then. */
	sourceWorld?: Matrix;
}

/** A vertex of a clipped triangle: its position in the box (each axis from -0.5 to 0.5) and its barycentric coordinates. */
type ClippedVertex = [x: number, y: number, z: number, a: number, b: number, c: number];

export function createDecal(name: string, source: AbstractMesh, options: DecalOptions): Mesh {
	const { localMode = true, cullBackFaces = true, captureUVS = false } = options;
	const decal = new Mesh(name, source.getScene());
	const world = options.sourceWorld ?? source.getWorldMatrix();
	const intoBox = world.multiply(worldToBox(options));
	const triangles = trianglesOf(source);
	const data = triangles && cutOut(source, triangles, intoBox, cullBackFaces, captureUVS);
	if (localMode) {
		decal.parent = source;
	} else {
		data?.transform(world);
	}
	if (data?.positions?.length) {
		data.applyToMesh(decal);
	}
	return decal;
}

/** Carries the box to a cube of size 1 about the origin, with +z into the surface. */
function worldToBox({ position = Vector3.Zero(), normal, angle = 0, size = Vector3.One() }: DecalOptions): Matrix {
	const outwards = (normal ?? Vector3.Up()).clone().normalize();
	const target = position.subtract(outwards);
	const upright = Matrix.LookAt(position, target, Vector3.Up());
	const up = new Vector3(upright.m[1], upright.m[5], upright.m[9]);
	const turned = Vector3.TransformDirection(up, Quaternion.RotationAxis(outwards, angle).toRotationMatrix());
	const shrink = (length: number) => 1 / Math.max(Math.abs(length), 1e-9);
	return Matrix.LookAt(position, target, turned).multiply(Matrix.Scaling(shrink(size.x), shrink(size.y), shrink(size.z)));
}

function cutOut(source: AbstractMesh, triangles: TriangleBvh, intoBox: Matrix, cullBackFaces: boolean, captureUVS: boolean): VertexData {
	const writer = new DecalWriter(source, triangles, captureUVS);
	// A mirrored source has its winding order reversed.
	const facing = Math.sign(intoBox.determinant()) * (source.hasReversedFaces ? -1 : 1);
	const [low, high] = boxAround(intoBox.inverse());
	const vertices = [new Vector3(), new Vector3(), new Vector3()] as const;
	triangles.visitBox(low, high, (triangle) => {
		for (const [number, vertex] of vertices.entries()) {
			const at = triangles.vertexAt(triangle, number) * 3;
			vertex.set(triangles.positions[at]!, triangles.positions[at + 1]!, triangles.positions[at + 2]!);
			Vector3.TransformPoint(vertex, intoBox, vertex);
		}
		const [a, b, c] = vertices;
		const normalZ = (a.x - b.x) * (c.y - b.y) - (a.y - b.y) * (c.x - b.x);
		if (cullBackFaces && normalZ * facing >= 0) {
			return;
		}
		if (vertices.every(isInside)) {
			writer.addWhole(triangle, vertices);
			return;
		}
		writer.add(
			triangle,
			clip([
				[a.x, a.y, a.z, 1, 0, 0],
				[b.x, b.y, b.z, 0, 1, 0],
				[c.x, c.y, c.z, 0, 0, 1],
			]),
		);
	});
	return writer.finish();
}

const isInside = ({ x, y, z }: Vector3): boolean => x >= -0.5 && x <= 0.5 && y >= -0.5 && y <= 0.5 && z >= -0.5 && z <= 0.5;

/** The box along the source's axes that holds the decal's box. */
function boxAround(outOfBox: Matrix): [number[], number[]] {
	const { m } = outOfBox;
	const center = [m[12]!, m[13]!, m[14]!];
	const half = [0, 1, 2].map((axis) => (Math.abs(m[axis]!) + Math.abs(m[4 + axis]!) + Math.abs(m[8 + axis]!)) / 2);
	return [center.map((value, axis) => value - half[axis]!), center.map((value, axis) => value + half[axis]!)];
}

/** Cuts a polygon off at the six sides of the cube. */
function clip(polygon: ClippedVertex[]): ClippedVertex[] {
	let left = polygon;
	for (let side = 0; side < 6 && left.length > 0; side++) {
		const axis = side >> 1;
		const sign = side & 1 ? -1 : 1;
		const room = (vertex: ClippedVertex) => 0.5 - sign * vertex[axis]!;
		if (left.every((vertex) => room(vertex) >= 0)) {
			continue;
		}
		const cut: ClippedVertex[] = [];
		for (const [index, from] of left.entries()) {
			const to = left[(index + 1) % left.length]!;
			const [fromRoom, toRoom] = [room(from), room(to)];
			if (fromRoom >= 0) {
				cut.push(from);
			}
			if (fromRoom >= 0 !== toRoom >= 0) {
				const share = fromRoom / (fromRoom - toRoom);
				cut.push(from.map((value, part) => value + share * (to[part]! - value)) as ClippedVertex); // as many numbers as before
			}
		}
		left = cut;
	}
	return left;
}

class DecalWriter {
	private readonly _positions: number[] = [];
	private readonly _normals: number[] = [];
	private readonly _uvs: number[] = [];
	private readonly _indices: number[] = [];
	/** Vertices that were taken over as they are, by their numbers in the source. */
	private readonly _taken = new Map<number, number>();
	/** The decal's own material says nothing about fronts, so its triangles run as our builders make them. */
	private readonly _isReversed: boolean;
	private readonly _sourceNormals: Float32Array | null;
	private readonly _sourceUvs: Float32Array | null;

	constructor(
		source: AbstractMesh,
		private readonly _triangles: TriangleBvh,
		captureUVS: boolean,
	) {
		this._isReversed = source.hasReversedFaces;
		this._sourceNormals = source.getVerticesData("normal", false);
		this._sourceUvs = captureUVS ? source.getVerticesData("uv", false) : null;
	}

	/** A triangle that lies in the box entirely, as most do. `positions`: its vertices in the box's space. */
	addWhole(triangle: number, positions: readonly Vector3[]): void {
		const vertices = positions.map(({ x, y }, corner) => {
			const vertex = this._triangles.vertexAt(triangle, corner);
			const taken = this._taken.get(vertex) ?? this._take(vertex, x, y);
			this._taken.set(vertex, taken);
			return taken;
		});
		this._indices.push(...(this._isReversed ? vertices.reverse() : vertices));
	}

	private _take(vertex: number, x: number, y: number): number {
		const { positions } = this._triangles;
		const [normals, uvs] = [this._sourceNormals, this._sourceUvs];
		const number = this._positions.length / 3;
		const at = vertex * 3;
		this._positions.push(positions[at]!, positions[at + 1]!, positions[at + 2]!);
		if (normals) {
			this._normals.push(normals[at]!, normals[at + 1]!, normals[at + 2]!);
		}
		this._uvs.push(uvs ? uvs[vertex * 2]! : x + 0.5, uvs ? uvs[vertex * 2 + 1]! : y + 0.5);
		return number;
	}

	add(triangle: number, polygon: ClippedVertex[]): void {
		const first = this._positions.length / 3;
		for (const [x, y, , ...shares] of polygon) {
			const vertices = shares.map((_, vertex) => this._triangles.vertexAt(triangle, vertex));
			const mix = (data: Float32Array, size: number, part: number) =>
				shares.reduce((sum, share, vertex) => sum + share * data[vertices[vertex]! * size + part]!, 0);
			const { positions } = this._triangles;
			this._positions.push(mix(positions, 3, 0), mix(positions, 3, 1), mix(positions, 3, 2));
			if (this._sourceNormals) {
				this._normals.push(mix(this._sourceNormals, 3, 0), mix(this._sourceNormals, 3, 1), mix(this._sourceNormals, 3, 2));
			}
			this._uvs.push(this._sourceUvs ? mix(this._sourceUvs, 2, 0) : x + 0.5, this._sourceUvs ? mix(this._sourceUvs, 2, 1) : y + 0.5);
		}
		for (let vertex = 2; vertex < polygon.length; vertex++) {
			const others = [first + vertex - 1, first + vertex];
			this._indices.push(first, ...(this._isReversed ? others.reverse() : others));
		}
	}

	finish(): VertexData {
		const data = new VertexData();
		data.positions = Float32Array.from(this._positions);
		data.indices = Uint32Array.from(this._indices);
		data.uvs = Float32Array.from(this._uvs);
		data.normals = Float32Array.from(this._normals);
		if (!this._sourceNormals) {
			data.normals = new Float32Array(data.positions.length);
			VertexData.ComputeNormals(data.positions, data.indices, data.normals);
		}
		return data;
	}
}
