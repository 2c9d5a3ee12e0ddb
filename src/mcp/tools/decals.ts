/*
 * Creates decals on a mesh and edits those that are there. Both handlers turn the caller's
 * position and optional normal into a spot on the target, project the decal there and answer with
 * its stored record. What can be edited later lives in the decal's metadata, together with the
 * world matrix that the target had when the position was stored. A projection that covers no face
 * leaves no new mesh, and an existing decal keeps its record.
 */
import { type AbstractMesh, type Mesh, type PlainRecord, Ray, type Scene, Vector3 } from "korvale";
import { applyDecalMaterial, type DecalPlacement, keepDecal } from "../../editor/edits/decal.ts";
import type { Editor } from "../../editor/main.tsx";
import { isAbstractMesh, isMesh } from "../../tools/guards/nodes.ts";
import {
	createDecalMesh,
	type DecalRecord,
	defaultDecalSize,
	getDecalPosition,
	getDecalSource,
	isDecal,
	projectDecal,
} from "../../tools/mesh/decal.ts";
import type { decalsTools } from "../descriptions/decals.ts";
import type { HandlersOf } from "../handler.ts";
import { checkIsThere, resolveEditableNode, resolveNode, toNodeSummary } from "../objects.ts";
import { withNamedMaterial } from "../own-copy.ts";
import { toVector3 } from "../properties.ts";
import { showChanged } from "../show.ts";

/**
 * The normal may be missing by this type, which is why `update_decal` has to assert it.
 */
type Spot = Pick<DecalPlacement, "position" | "normal">;

function resolveTarget(scene: Scene, id: unknown, name: unknown): AbstractMesh {
	const node = resolveNode(scene, id, name); // decals on objects of a linked scene are saved, too: as children of the link
	if (!isAbstractMesh(node) || node.getTotalVertices() === 0) {
		throw new Error(`Node "${node.name}" is not a mesh with geometry: decals are projected on the faces of a mesh.`);
	}
	if (isDecal(node)) {
		throw new Error(`Node "${node.name}" is a decal: project the decal on the mesh under it instead.`);
	}
	return node;
}

function toNormal(value: unknown): Vector3 {
	const normal = toVector3(value);
	// Checked before normalizing, since a zero vector has no direction. Other lengths don't
	// matter: (0, 0, -5) becomes (0, 0, -1).
	if (normal.length() === 0) {
		throw new Error("The normal of the decal can't be a zero vector.");
	}
	return normal.normalize();
}

const sides = [
	[0, 1, 0],
	[0, -1, 0],
	[1, 0, 0],
	[-1, 0, 0],
	[0, 0, 1],
	[0, 0, -1],
].map((side) => Vector3.FromArray(side));

/** The point of a mesh's surface that is nearest to a given point, found by rays from the camera and along the six axes. */
function findSpot({ activeCamera }: Scene, target: AbstractMesh, point: Vector3): Spot {
	const { centerWorld, radiusWorld } = target.getBoundingInfo().boundingSphere;
	// Puts the starting points outside the target. For a point 100 from the center of a sphere
	// with radius 50 this is 200, so an origin is at least 100 from the center. The minimum of 1
	// keeps tiny meshes from giving no distance.
	const distance = Vector3.Distance(point, centerWorld) + 2 * Math.max(radiusWorld, 1);
	const origins = sides.map((side) => point.add(side.scale(distance)));
	if (activeCamera) {
		// First in the list: the comparison below is strict, so at equal distance the face that
		// the camera sees wins.
		origins.unshift(activeCamera.getWorldMatrix().getTranslation());
	}
	let nearest: Spot | null = null;
	// A camera exactly at the point would give a ray without a direction.
	for (const origin of origins.filter((origin) => !origin.equals(point))) {
		const direction = point.subtract(origin).normalize();
		// The ray doesn't end at the point, so a face behind it is found as well, such as the wall
		// that a point floats in front of.
		const hit = new Ray(origin, direction).intersectsMesh(target);
		const normal = hit.getNormal(true, true);
		// The normal has to face the ray's origin. Back faces are left out, and without a hit
		// there is no normal.
		const isFront = normal !== null && Vector3.Dot(normal, direction) < 0;
		const position = isFront ? hit.pickedPoint : null;
		if (position && (!nearest || Vector3.Distance(position, point) < Vector3.Distance(nearest.position, point))) {
			nearest = { position, normal };
		}
	}
	if (!nearest) {
		throw new Error(
			`Failed to project the decal on "${target.name}": give a \`position\` on its surface, or the \`normal\` of the surface at this position.`,
		);
	}
	return nearest;
}

/**
 * A given normal skips the search: the position is then used as it is, even if it lies off the
 * surface.
 */
const getSpot = (scene: Scene, target: AbstractMesh, position: unknown, normal: unknown): Spot =>
	normal === undefined ? findSpot(scene, target, toVector3(position)) : { position: toVector3(position), normal: toNormal(normal) };

function getSize(size: unknown, record?: DecalRecord): Vector3 {
	const { sizeX = defaultDecalSize, sizeY = defaultDecalSize, sizeZ = defaultDecalSize } = record ?? {};
	// A depth that the array leaves out stays as recorded: `[50, 40]` for a decal 30 deep gives
	// 50, 40 and 30. Without an array the recorded size stays whole, or the default for a new
	// decal.
	return Array.isArray(size)
		? toVector3([size[0] ?? defaultDecalSize, size[1] ?? defaultDecalSize, size[2] ?? sizeZ])
		: new Vector3(sizeX, sizeY, sizeZ);
}

const failToCover = (target: AbstractMesh): never => {
	throw new Error(
		`The decal doesn't cover any face of "${target.name}": check that \`position\` is on its surface and that \`size\` is large enough (centimeters).`,
	);
};

function showDecal(editor: Editor, decal: Mesh): PlainRecord {
	showChanged(editor, decal);
	return { ...toNodeSummary(decal), decal: decal.metadata!["decal"] }; // every decal has it
}

export const decalsHandlers: HandlersOf<typeof decalsTools> = {
	async create_decal(scene, { targetNodeId, targetNodeName, position, normal, size, angle = 0, name, ...named }, { editor }) {
		const target = resolveTarget(scene, targetNodeId, targetNodeName);
		const material = await withNamedMaterial(scene, named, (material) => material);
		// Getting the material may have taken a while, in which the target can have been deleted.
		checkIsThere(target);
		if (!position) {
			throw new Error("The `position` of the decal is required.");
		}
		const placement: DecalPlacement = { ...getSpot(scene, target, position, normal), size: getSize(size), angle };
		const decal = createDecalMesh(target, placement);
		// An empty mesh means that no face lies within the decal's box. It is disposed of before
		// the error, so nothing stays in the scene.
		if (decal.getTotalVertices() === 0) {
			decal.dispose();
			failToCover(target);
		}
		decal.name = name || material.name;
		applyDecalMaterial(decal, material);
		keepDecal(decal, target, placement);
		return showDecal(editor, decal);
	},

	// Runs without waiting for anything, so the scene can't change between the checks and the
	// writes.
	update_decal(scene, { nodeId, nodeName, position, normal, size, angle }, { editor }) {
		const decal = resolveEditableNode(scene, nodeId, nodeName);
		if (!isMesh(decal) || !isDecal(decal)) {
			throw new Error(`Node "${decal.name}" is not a decal.`);
		}
		const metadata = decal.metadata!; // this makes a mesh a decal
		const record: DecalRecord = metadata["decal"];
		if (!record.meshId || !record.position) {
			throw new Error(
				`Decal "${decal.name}" can't be edited: it was merged with the other decals of its material when the scene was saved.`,
			);
		}
		const target = getDecalSource(decal);
		if (!target) {
			throw new Error(`The mesh decal "${decal.name}" is projected on doesn't exist anymore.`);
		}
		const { x: sizeX, y: sizeY, z: sizeZ } = getSize(size, record);
		// A draft beside the stored metadata, which stays untouched until the projection has
		// succeeded.
		const next: PlainRecord = {
			...metadata,
			decal: { ...record, normal: record.normal ?? [0, 1, 0], sizeX, sizeY, sizeZ, angle: angle ?? record.angle },
		};
		// A new position refers to where the target is now. A position that stays was stored when the target may have been
		// elsewhere.
		if (position !== undefined || normal !== undefined) {
			// With only a normal, the present place is kept. With only a position, the normal is
			// searched for again.
			const spot = getSpot(scene, target, position ?? getDecalPosition(decal, target), normal);
			Object.assign(next.decal, { position: spot.position.asArray(), normal: spot.normal!.asArray() }); // `getSpot` returns one
			// Position and matrix belong together: the matrix tells where the target was when the
			// position was taken. If neither position nor normal is given, the draft keeps the
			// former pair.
			next["decalSourceWorld"] = target.getWorldMatrix().asArray();
		}
		if (!projectDecal(decal, next)) {
			failToCover(target);
		}
		// Writes into the existing record instead of replacing it, so other references to it see
		// the new values.
		Object.assign(record, next.decal);
		metadata["decalSourceWorld"] = next["decalSourceWorld"];
		return showDecal(editor, decal);
	},
};
