import type { ShadowGenerator } from "../lights/index.ts";
import type { Material, MultiMaterial } from "../materials/index.ts";
import type { Geometry, Mesh } from "../meshes/index.ts";
import type { PlainRecord } from "../misc/plainRecord.ts";
import { TimeSlicer } from "../misc/timeSlicer.ts";
import { listNames, listRows } from "../scene/objectLists.ts";
import type { Scene } from "../scene/scene.ts";
import { serializeSceneValues } from "./sceneValues.ts";

export interface SceneSerializeOptions {
	/** Returns false for objects to leave out, as an alternative to setting `doNotSerialize` temporarily. */
	filter?: (object: object) => boolean;
	/** Called with each new record, to add to it. */
	complete?: (object: object, record: PlainRecord) => void;
	/** With false, the caller saves the geometry separately. */
	withGeometries?: boolean;
}

export interface MeshSerializeOptions {
	withParents?: boolean;
	withChildren?: boolean;
	/** Default: true. */
	withSkeleton?: boolean;
}

interface Saved {
	doNotSerialize?: boolean;
	id?: string;
	serialize?(): PlainRecord;
}

/** Geometry → its serialized vertex data, until it changes, because a scene is saved repeatedly. */
let vertexRecords = new WeakMap<Geometry, { version: number; record: PlainRecord }>();

function serializeGeometry(geometry: Geometry): PlainRecord {
	const known = vertexRecords.get(geometry);
	if (known?.version === geometry.version && known.record.id === geometry.id && known.record.uniqueId === geometry.uniqueId) {
		// A copy, because callers may replace or remove its arrays.
		return { ...known.record };
	}
	const record = geometry.serializeVertexData();
	vertexRecords.set(geometry, { version: geometry.version, record });
	return { ...record };
}

/** Instances are saved in the record of their source. */
function serializeMesh(mesh: Mesh, isWanted: (object: object) => boolean): PlainRecord {
	const record = mesh.serialize();
	if (mesh.skeleton?.needInitialSkinMatrix) {
		record.basePoseMatrix = mesh.getPoseMatrix().asArray();
	}
	const left = new Set((mesh.instances ?? []).filter((instance) => !isWanted(instance)).map(({ id }) => id));
	if (left.size > 0 && record.instances) {
		record.instances = record.instances.filter(({ id }: PlainRecord) => !left.has(id));
	}
	return record;
}

function listShadowGenerators(scene: Scene, isWanted: (object: object) => boolean): ShadowGenerator[] {
	return scene.lights.filter(isWanted).flatMap((light) => [...(light.getShadowGenerators()?.values() ?? [])]);
}

export const SceneSerializer = {
	/** Serializes a whole scene to a record that the ".korvale" loader can read. For a large scene, pauses to let the page draw. */
	async SerializeAsync(scene: Scene, options: SceneSerializeOptions = {}): Promise<PlainRecord> {
		const { filter, complete, withGeometries = true } = options;
		const isWanted = (object: object) => !(object as Saved).doNotSerialize && (filter?.(object) ?? true);
		const isInstance = (object: object) => (object as { isAnInstance?: boolean }).isAnInstance === true;
		const pauses = new TimeSlicer();
		const record = serializeSceneValues(scene);
		for (const name of listNames.filter((name) => name !== "geometries" && !listRows[name].isPartOfOthers)) {
			const records: PlainRecord[] = [];
			record[name] = records;
			for (const object of (scene[name] as object[]).filter((object) => !isInstance(object) && isWanted(object))) {
				// Objects without a `serialize` method can't be saved.
				const own = name === "meshes" ? serializeMesh(object as Mesh, isWanted) : (object as Saved).serialize?.();
				if (own) {
					complete?.(object, own);
					records.push(own);
				}
				if (pauses.isDue) {
					await pauses.take();
				}
			}
		}
		record.shadowGenerators = listShadowGenerators(scene, isWanted).map((generator) => {
			const own = generator.serialize();
			complete?.(generator, own);
			return own;
		});
		if (!withGeometries) {
			record.geometries = { vertexData: [] };
			return record;
		}
		const used = new Set(record.meshes.map((mesh: PlainRecord) => mesh.geometryId));
		record.geometries = { vertexData: scene.geometries.filter(({ id }) => used.has(id)).map(serializeGeometry) };
		return record;
	},

	/** Serializes a mesh and everything that it needs as a small scene. */
	SerializeMesh(mesh: Mesh, options: MeshSerializeOptions = {}): PlainRecord {
		const meshes = new Set<Mesh>([mesh]);
		const isPlainMesh = (node: object): node is Mesh => "createInstance" in node;
		if (options.withParents) {
			for (let node = mesh.parent; node; node = node.parent) {
				if (isPlainMesh(node)) meshes.add(node);
			}
		}
		if (options.withChildren) {
			for (const child of mesh.getDescendants().filter(isPlainMesh)) {
				meshes.add(child);
			}
		}
		const all = [...meshes];
		const unique = <T>(list: (T | null)[]): T[] => [...new Set(list)].filter((object): object is Awaited<T> => object !== null);
		const used = unique<Material>(all.map(({ material }) => material));
		const multiMaterials = used.filter((material): material is MultiMaterial => material.getClassName() === "MultiMaterial");
		const parts = multiMaterials.flatMap(({ subMaterials }) => subMaterials ?? []);
		const materials = unique<Material>([...used.filter((material) => !multiMaterials.includes(material as MultiMaterial)), ...parts]);
		const withSkeleton = options.withSkeleton ?? true;
		return {
			meshes: all.map((one) => {
				const record = one.serialize();
				if (!withSkeleton) delete record.skeletonId;
				return record;
			}),
			materials: materials.filter(({ doNotSerialize }) => !doNotSerialize).map((material) => material.serialize()),
			multiMaterials: multiMaterials.map((material) => material.serialize()),
			skeletons: withSkeleton ? unique(all.map(({ skeleton }) => skeleton)).map((skeleton) => skeleton.serialize()) : [],
			geometries: { vertexData: unique(all.map(({ geometry }) => geometry)).map(serializeGeometry) },
		};
	},

	ClearCache(): void {
		vertexRecords = new WeakMap();
	},
};
