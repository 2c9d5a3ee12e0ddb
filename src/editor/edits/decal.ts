import type { AbstractMesh, Material, Mesh, Vector3 } from "korvale";
import { setDecalRecord } from "../../tools/mesh/decal.ts";
import { giveNewIds } from "../../tools/new-ids.ts";
import { setNodeSerializable, setNodeVisibleInGraph } from "../../tools/node/metadata.ts";
import { getObjectPath } from "../../tools/scene/object-path.ts";

/** Gives a decal a material that is drawn in front of the mesh that it lies on. */
export function applyDecalMaterial(decal: Mesh, material: Material): void {
	decal.isPickable = false;
	decal.receiveShadows = true;
	if (material.zOffset === 0) {
		material.zOffset = -3;
	}
	decal.material = material;
}

export interface DecalPlacement {
	angle: number;
	size: Vector3;
	position: Vector3;
	normal: Vector3 | null;
}

/** Adds a new decal to the scene for good, so that it can be edited. */
export function keepDecal(decal: Mesh, source: AbstractMesh, { angle, size, position, normal }: DecalPlacement): void {
	const normals = normal && { normal: normal.asArray() };
	setDecalRecord(
		decal,
		{ angle, sizeX: size.x, sizeY: size.y, sizeZ: size.z, meshId: getObjectPath(source), position: position.asArray(), ...normals },
		source,
	);
	setNodeSerializable(decal, true);
	setNodeVisibleInGraph(decal, true);
	giveNewIds(decal);
	if (decal.geometry) {
		giveNewIds(decal.geometry);
	}
}
