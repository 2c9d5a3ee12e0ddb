import type { Material } from "../materials/index.ts";
import type { PlainRecord } from "../misc/plainRecord.ts";
import type { AbstractMesh } from "./abstractMesh.ts";
import type { Mesh } from "./mesh.ts";

const owner = Symbol("mesh");

/** A part of a mesh's triangles with a material of its own: an entry of the mesh's multi-material. */
export class SubMesh {
	materialIndex: number;
	verticesStart: number;
	verticesCount: number;
	indexStart: number;
	indexCount: number;

	[owner]: AbstractMesh;

	/** Joins the list of the mesh. */
	constructor(
		materialIndex: number,
		verticesStart: number,
		verticesCount: number,
		indexStart: number,
		indexCount: number,
		mesh: AbstractMesh,
		_renderingMesh?: Mesh,
		_computeBoundingBox?: boolean,
	) {
		this.materialIndex = materialIndex;
		this.verticesStart = verticesStart;
		this.verticesCount = verticesCount;
		this.indexStart = indexStart;
		this.indexCount = indexCount;
		this[owner] = mesh;
		mesh.subMeshes.push(this);
	}

	getClassName(): string {
		return "SubMesh";
	}

	getMesh(): AbstractMesh {
		return this[owner];
	}

	/** Of a multi-material, the part at `materialIndex`. */
	getMaterial(): Material | null {
		const material = this[owner].material as (Material & { subMaterials?: (Material | null)[] | null }) | null;
		return material && "subMaterials" in material ? (material.subMaterials?.[this.materialIndex] ?? null) : material;
	}

	serialize(): PlainRecord {
		const { materialIndex, verticesStart, verticesCount, indexStart, indexCount } = this;
		return { materialIndex, verticesStart, verticesCount, indexStart, indexCount };
	}
}
