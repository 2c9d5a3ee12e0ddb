import { type AbstractMesh, type DecalOptions, Matrix, type Mesh, MeshBuilder, type PlainRecord, Vector3 } from "korvale";
import { getOwner, getOwnFor, listShown } from "../scene/contents.ts";
import { findByPath } from "../scene/object-path.ts";
import { replaceGeometry } from "./replace-geometry.ts";

/** Width, height and depth of a new one, in centimetres. */
export const defaultDecalSize = 100;

// A decal is a mesh that lies on the surface of another one, its source. Its metadata holds the settings of the projection.

/** How a decal was projected; `position` and `normal` in the world as it was then. Merged decals have an empty record. */
export interface DecalRecord extends PlainRecord {
	angle: number;
	sizeX: number;
	sizeY: number;
	sizeZ: number;
	/** The path of the source. */
	meshId: string;
	position: number[];
	normal?: number[];
}

export function createDecalMesh(source: AbstractMesh, options: DecalOptions): Mesh {
	const decal = MeshBuilder.CreateDecal("decal", source, { localMode: true, captureUVS: false, cullBackFaces: true, ...options });
	hangOnLink(decal, source);
	return decal;
}

/**
 * Linked objects are created anew whenever their scene is opened or saved, so a decal can't be a child of a linked mesh. It
 * becomes a child of the link itself, with its vertices in the same place.
 */
export function hangOnLink(decal: Mesh, source: AbstractMesh): void {
	const holder = getOwnFor(source, getOwner(decal));
	if (holder !== source) {
		decal.bakeTransformIntoVertices(source.getWorldMatrix().multiply(holder.getWorldMatrix().inverse()));
		decal.parent = holder;
	}
}

/** The mesh that a decal lies on, if that is still there. */
export function getDecalSource(decal: Mesh): AbstractMesh | null {
	const { meshId } = decal.metadata?.["decal"] ?? {};
	return meshId ? findByPath<AbstractMesh>(listShown(decal.getScene(), "meshes"), meshId, getOwner(decal)) : null;
}

export const isDecal = (mesh: AbstractMesh): boolean => Boolean(mesh.metadata?.["decal"]);

/**
 * Stores how a new decal was projected, and its source's transform at that time: the source may move, rotate and scale before the
 * next edit.
 */
export function setDecalRecord(decal: Mesh, record: DecalRecord, source: AbstractMesh): void {
	decal.metadata = { decal: record, decalSourceWorld: source.getWorldMatrix().asArray() };
}

/** Where the centre of a decal is now, if its source has moved since. */
export function getDecalPosition(decal: Mesh, source: AbstractMesh): Vector3 {
	const { decal: record, decalSourceWorld } = decal.metadata!; // a decal has it
	const position = Vector3.FromArray(record.position);
	const world = source.getWorldMatrix();
	return decalSourceWorld ? Vector3.TransformPoint(position, Matrix.FromArray(decalSourceWorld).inverse().multiply(world)) : position;
}

/**
 * Projects a decal onto its source again, with the settings in its record or others. It keeps its shape if the source is gone, or
 * if it would cover nothing there. Returns whether it now matches the record.
 */
export function projectDecal(decal: Mesh, metadata = decal.metadata): boolean {
	const { decal: record, decalSourceWorld } = metadata ?? {};
	const source = decal.isDisposed() ? null : getDecalSource(decal);
	if (!source || !record.position) {
		return false;
	}
	const { angle, sizeX, sizeY, sizeZ, position, normal } = record as DecalRecord; // complete with a position
	const projected = createDecalMesh(source, {
		angle,
		size: new Vector3(sizeX, sizeY, sizeZ),
		position: Vector3.FromArray(position),
		normal: normal ? Vector3.FromArray(normal) : null,
		...(decalSourceWorld && { sourceWorld: Matrix.FromArray(decalSourceWorld) }),
	});
	const { geometry } = projected;
	if (geometry) {
		replaceGeometry(decal, geometry);
	}
	projected.dispose();
	return geometry !== null;
}
