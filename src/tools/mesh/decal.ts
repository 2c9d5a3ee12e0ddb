import { type AbstractMesh, type DecalOptions, Matrix, type Mesh, MeshBuilder, type PlainRecord, Vector3 } from "korvale";

// A decal is a mesh that lies on a patch of another one, its source. Its metadata keeps what it was projected with.

/** How a decal was projected; `position` and `normal` in the world as it was then. Merged decals have an empty record. */
export interface DecalRecord extends PlainRecord {
	angle: number;
	sizeX: number;
	sizeY: number;
	sizeZ: number;
	meshId: string;
	position: number[];
	normal?: number[];
}

export function createDecalMesh(source: AbstractMesh, options: DecalOptions): Mesh {
	return MeshBuilder.CreateDecal("decal", source, { localMode: true, captureUVS: false, cullBackFaces: true, ...options });
}

export const isDecal = (mesh: AbstractMesh): boolean => Boolean(mesh.metadata?.["decal"]);

/** Notes how a new decal was projected, and where its source stood then: it may move, turn and grow before the next edit. */
export function setDecalRecord(decal: Mesh, record: DecalRecord, source: AbstractMesh): void {
	decal.metadata = { decal: record, decalSourceWorld: source.getWorldMatrix().asArray() };
}

/** Lays a decal on its source again, by what its record says now. Without a source it keeps its shape. */
export function projectDecal(decal: Mesh): void {
	const { decal: record, decalSourceWorld } = decal.metadata ?? {};
	const source = decal.isDisposed() ? null : decal.getScene().getMeshById(record?.meshId);
	if (!source || !record.position) {
		return;
	}
	const { angle, sizeX, sizeY, sizeZ, position, normal } = record as DecalRecord; // complete with a position
	const projected = createDecalMesh(source, {
		angle,
		size: new Vector3(sizeX, sizeY, sizeZ),
		position: Vector3.FromArray(position),
		normal: normal ? Vector3.FromArray(normal) : null,
		...(decalSourceWorld && { sourceWorld: Matrix.FromArray(decalSourceWorld) }),
	});
	const former = decal.geometry;
	if (projected.geometry) {
		const { geometry } = projected;
		// Files name the geometry by its ids.
		Object.assign(geometry, former && { id: former.id, uniqueId: former.uniqueId });
		former?.releaseForMesh(decal, true);
		geometry.applyToMesh(decal);
	}
	projected.dispose();
}
