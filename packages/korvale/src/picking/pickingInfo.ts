import type { Matrix } from "../maths/matrix.ts";
import { Vector2 } from "../maths/vector2.ts";
import { Vector3 } from "../maths/vector3.ts";
import type { AbstractMesh } from "../meshes/abstractMesh.ts";
import { deformNormals, isDeformed } from "../meshes/deformation.ts";
import type { Sprite } from "../sprites/index.ts";
import type { Ray } from "./ray.ts";
import type { TriangleBvh } from "./triangleBvh.ts";

const source = Symbol("hit");

/** What a pick has found. */
export class PickingInfo {
	hit = false;
	pickedMesh: AbstractMesh | null = null;
	pickedSprite: Sprite | null = null;
	/** In the world. */
	pickedPoint: Vector3 | null = null;
	ray: Ray | null = null;
	distance = 0;
	subMeshId = 0;
	/** Number of the triangle; -1 when it was no mesh. */
	faceId = -1;
	/** Barycentric coordinates of the hit point: the shares of the second and third vertex. */
	bu = 0;
	bv = 0;
	/** Which of the thin instances; -1 for the mesh itself. */
	thinInstanceIndex = -1;

	/** The triangles that were hit, and where they stood. */
	[source]: { triangles: TriangleBvh; world: Matrix } | null = null;

	_setSource(triangles: TriangleBvh, world: Matrix): void {
		this[source] = { triangles, world };
	}

	/** Null when nothing was hit, and for vertex normals when the mesh has none. */
	getNormal(useWorld = true, useVertexNormals = true): Vector3 | null {
		const hit = this[source];
		const normal = hit && (useVertexNormals ? this._interpolate("normal", 3) : this._faceNormal(hit.triangles));
		if (!hit || !normal) {
			return null;
		}
		const result = Vector3.FromArray(normal);
		// Normals transform by the inverse transpose, else uneven scaling would tilt them wrongly.
		return (useWorld ? Vector3.TransformDirection(result, hit.world.inverse().transpose()) : result).normalize();
	}

	getTextureCoordinates(): Vector2 | null {
		const uv = this._interpolate("uv", 2);
		return uv && Vector2.FromArray(uv);
	}

	private _interpolate(kind: string, size: number): number[] | null {
		const mesh = this.pickedMesh;
		const data = mesh && (kind === "normal" && isDeformed(mesh) ? deformNormals(mesh) : mesh.getVerticesData(kind, false));
		const triangles = this[source]?.triangles;
		if (!data || !triangles) {
			return null;
		}
		const shares = [1 - this.bu - this.bv, this.bu, this.bv];
		const vertices = shares.map((_, vertex) => triangles.vertexAt(this.faceId, vertex) * size);
		return Array.from({ length: size }, (_, part) =>
			shares.reduce((sum, share, vertex) => sum + share * data[vertices[vertex]! + part]!, 0),
		);
	}

	private _faceNormal(triangles: TriangleBvh): number[] {
		const read = (vertex: number) => Vector3.FromArray(triangles.positions, triangles.vertexAt(this.faceId, vertex) * 3);
		const middle = read(1);
		const normal = read(0).subtract(middle).cross(read(2).subtract(middle));
		return (this.pickedMesh?.hasReversedFaces ? normal.negate() : normal).asArray();
	}
}
