/*
 * Turns a mesh into a plain record and a record back into a mesh. Writing stores materials,
 * skeletons, morph targets, shared geometry and levels of detail as ids; reading looks most of
 * them up through `findParsed`, so these have to be parsed before the meshes that name them.
 * Levels of detail are the exception, since they refer to other meshes: reading leaves them in
 * `_waitingLevels`, and `linkLevelsOfDetail` resolves them once all the meshes exist. Geometry
 * comes from a separate file, from arrays inside the record, or from a geometry with the given id,
 * in that order.
 */
import type { Material } from "../materials/index.ts";
import { Color3 } from "../maths/color.ts";
import { Matrix } from "../maths/matrix.ts";
import type { PlainRecord } from "../misc/plainRecord.ts";
import { BuildNodeOfType } from "../misc/registries.ts";
import { Tools } from "../misc/tools.ts";
import type { ListName, Scene } from "../scene/index.ts";
import { readTransformRecord } from "../scene/transformNode.ts";
import { keptGeometryRecord, loadDelayedGeometry } from "./delayedGeometry.ts";
import { Geometry } from "./geometry.ts";
import { readVertexData, toPlainNumbers } from "./geometryRecord.ts";
import { InstancedMesh } from "./instancedMesh.ts";
import { Mesh } from "./mesh.ts";
import { SubMesh } from "./subMesh.ts";

/** Values that travel under their own names. */
const savedValues = [
	"isVisible",
	"isPickable",
	"checkCollisions",
	"receiveShadows",
	"alwaysSelectAsActiveMesh",
	"visibility",
	"billboardMode",
	"layerMask",
	"useFlatShading",
	"sideOrientation",
	"renderOverlay",
	"overlayAlpha",
] as const;

/**
 * Shares its list of names with `readMeshValues`, so a name added there is both written and read.
 */
export function serializeMeshValues(mesh: Mesh, record: PlainRecord): PlainRecord {
	for (const name of savedValues) {
		record[name] = mesh[name];
	}
	return record;
}

export function readMeshValues(mesh: Mesh, record: PlainRecord): void {
	for (const name of savedValues) {
		// A key that the record lacks leaves the mesh's present value alone, while false and 0 are
		// taken over.
		if (record[name] !== undefined) {
			mesh[name] = record[name] as never; // of the type that the same key was written with
		}
	}
}

export function serializeMesh(mesh: Mesh, record: PlainRecord): PlainRecord {
	const tags = Tools.GetTags(mesh);
	if (tags) {
		record.tags = tags;
	}
	serializeMeshValues(mesh, record);
	record.overlayColor = mesh.overlayColor.asArray();
	// A mesh that was read but not yet frozen still has only the waiting flag. Without it, saving
	// at that point would lose the wish to freeze.
	record.freezeWorldMatrix = mesh.isWorldMatrixFrozen || mesh._waitingFreezeWorldMatrix;
	if (mesh.material) {
		record.materialId = mesh.material.id;
		record.materialUniqueId = mesh.material.uniqueId;
	}
	if (mesh.skeleton) {
		record.skeletonId = mesh.skeleton.id;
	}
	if (mesh.morphTargetManager) {
		record.morphTargetManagerId = mesh.morphTargetManager.uniqueId;
	}
	// A mesh whose geometry still lies in its own file, for example after a failed load, passes on
	// the description of that file instead of the id of a geometry.
	const kept = keptGeometryRecord(mesh);
	if (kept) {
		Object.assign(record, kept);
	} else if (mesh.geometry) {
		record.geometryId = mesh.geometry.id;
		record.geometryUniqueId = mesh.geometry.uniqueId;
		record.subMeshes = mesh.subMeshes.map((part) => part.serialize());
	}
	const thin = mesh.thinInstances;
	if (thin) {
		// A matrix takes 16 numbers, so three instances write the first 48; whatever the array
		// holds beyond `count` stays out.
		record.thinInstances = { matrices: toPlainNumbers(thin.matrices.subarray(0, thin.count * 16)) };
	}
	const levels = mesh.getLODLevels();
	if (levels.length > 0) {
		// A level that culls has no mesh and leaves no id, so this list can be shorter than the
		// distances. Levels at 500 without a mesh and at 50 with one give one id and the distances
		// 500 and 50.
		record.lodMeshIds = levels.flatMap((level) => (level.mesh ? [level.mesh.id] : []));
		record.lodDistances = levels.map((level) => level.distanceOrScreenCoverage);
		record.lodCoverages = record.lodDistances.slice();
	}
	record.instances = mesh.instances.filter((instance) => !instance.doNotSerialize).map((instance) => instance.serialize());
	return record;
}

export function parseMesh(record: PlainRecord, scene: Scene, rootUrl: string): Mesh {
	const built = BuildNodeOfType(record.type ?? "Mesh", record.name ?? "", scene);
	// The type may name a node that is no mesh. That node is disposed so that it doesn't linger
	// beside the plain mesh made in its place.
	if (built && !(built instanceof Mesh)) {
		built.dispose();
	}
	const mesh = built instanceof Mesh ? built : new Mesh(record.name ?? "", scene);
	ReadMeshRecord(mesh, record, rootUrl);
	return mesh;
}

/** Gives a mesh all that a record holds of one. */
export function ReadMeshRecord(mesh: Mesh, record: PlainRecord, rootUrl: string): void {
	const scene = mesh.getScene();
	readTransformRecord(mesh, record);
	readMeshValues(mesh, record);
	mesh.overlayColor = record.overlayColor ? Color3.FromArray(record.overlayColor) : mesh.overlayColor;
	// Freezing is only noted here, not carried out.
	mesh._waitingFreezeWorldMatrix = record.freezeWorldMatrix === true;
	if (record.tags) {
		Tools.AddTags(mesh, record.tags);
	}
	mesh.material = findMaterial(record, scene);
	mesh.skeleton = record.skeletonId ? findParsed(scene, ["skeletons"], ({ id }) => id === record.skeletonId) : null;
	// Unlike skeletons, which go by `id`, morph target managers are written and found by
	// `uniqueId`.
	mesh.morphTargetManager = record.morphTargetManagerId
		? findParsed(scene, ["morphTargetManagers"], ({ uniqueId }) => uniqueId === record.morphTargetManagerId)
		: null;
	if (record.basePoseMatrix) {
		mesh.updatePoseMatrix(Matrix.FromArray(record.basePoseMatrix));
	}
	readGeometry(mesh, record, rootUrl);
	if (record.thinInstances?.matrices) {
		const { matrices } = record.thinInstances;
		// The reverse of writing: 48 numbers give three matrices, starting at 0, 16 and 32.
		mesh.thinInstanceAdd(Array.from({ length: matrices.length / 16 }, (_, index) => Matrix.FromArray(matrices, index * 16)));
	}
	if (record.lodDistances) {
		mesh._waitingLevels = { meshIds: record.lodMeshIds ?? [], distances: record.lodDistances };
	}
	for (const instance of record.instances ?? []) {
		InstancedMesh._FromRecord(instance, mesh);
	}
	mesh._readRecord(record);
}

function findMaterial(record: PlainRecord, scene: Scene): Material | null {
	const { materialId, materialUniqueId } = record;
	if (materialId === undefined && materialUniqueId === undefined) {
		return null;
	}
	const lists = ["materials", "multiMaterials"] as const;
	// The best match wins: both ids, then `id` alone, then `uniqueId` alone. A record with only
	// `materialId` fails the first search, as no material has an undefined `uniqueId`, and is
	// settled by the second.
	return (
		findParsed<Material>(scene, lists, ({ id, uniqueId }) => id === materialId && uniqueId === materialUniqueId) ??
		findParsed<Material>(scene, lists, ({ id }) => id === materialId) ??
		findParsed<Material>(scene, lists, ({ uniqueId }) => uniqueId === materialUniqueId)
	);
}

/**
 * What a record refers to. The container being filled comes before the scene, and the newest before the older ones: an
 * import brings its own materials along, though the scene may hold some with the same ids.
 */
export function findParsed<T extends object>(scene: Scene, names: readonly ListName[], matches: (object: T) => boolean): T | null {
	// All the named lists of one container are tried before the next container, so a
	// multi-material in the first wins over a material in the second.
	for (const lists of scene._searched) {
		for (const name of names) {
			const found = (lists[name] as unknown as T[]).findLast(matches); // the caller names the lists that hold T
			if (found) {
				return found;
			}
		}
	}
	return null;
}

function readGeometry(mesh: Mesh, record: PlainRecord, rootUrl: string): void {
	// Returns before the sub-meshes are read, because there is no geometry yet for them to divide.
	if (record.delayLoadingFile) {
		loadDelayedGeometry(mesh, record, rootUrl);
		return;
	}
	const inline = readVertexData(record);
	if (inline) {
		new Geometry(record.geometryId ?? Tools.RandomId(), mesh.getScene(), inline, false, mesh);
	} else if (record.geometryId) {
		findParsed<Geometry>(mesh.getScene(), ["geometries"], ({ id }) => id === record.geometryId)?.applyToMesh(mesh);
	}
	// Replaces the sub-meshes that came with the geometry. If the id matched no geometry, the mesh
	// stays without either.
	if (record.subMeshes && mesh.geometry) {
		setSubMeshes(mesh, record.subMeshes);
	}
}

export function setSubMeshes(mesh: Mesh, records: PlainRecord[]): void {
	// Emptied first, since each new `SubMesh` adds itself to the mesh it is given.
	mesh.subMeshes = [];
	for (const { materialIndex, verticesStart, verticesCount, indexStart, indexCount } of records) {
		new SubMesh(materialIndex, verticesStart, verticesCount, indexStart, indexCount, mesh);
	}
}

/** Gives meshes that were parsed together their levels of detail. Called after a whole scene was loaded. */
export function linkLevelsOfDetail(meshes: readonly object[]): void {
	const parsed = meshes.filter((mesh): mesh is Mesh => mesh instanceof Mesh);
	// Backwards, so that the first of an id counts.
	const byId = new Map(parsed.map((mesh) => [mesh.id, mesh] as const).reverse());
	for (const mesh of parsed) {
		const waiting = mesh._waitingLevels;
		// Cleared before anything else, so that linking the same meshes again doesn't add their
		// levels twice.
		mesh._waitingLevels = null;
		if (!waiting) {
			continue;
		}
		// Distances without a mesh cull. They come first: nothing is drawn beyond the level that culls.
		const culling = waiting.distances.length - waiting.meshIds.length;
		// With distances 500 and 50 and one id, `culling` is 1: index 0 culls at 500, and index 1
		// takes id 0 for 50. An id that none of the parsed meshes has drops its level instead of
		// making it cull.
		for (const [index, distance] of waiting.distances.entries()) {
			const level = index < culling ? null : (byId.get(waiting.meshIds[index - culling]!) ?? null);
			if (level || index < culling) {
				mesh.addLODLevel(distance, level);
			}
		}
	}
}
