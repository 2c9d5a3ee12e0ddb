import {
	type InstancedMesh,
	type Mesh,
	type Node,
	type PlainRecord,
	type Scene,
	type SceneSerializeOptions,
	SceneSerializer,
} from "korvale";
import { isRecord } from "../../kinds/files/unread-values.ts";
import { followObjects } from "../../kinds/named-objects.ts";
import { findLightCluster, getAllLights } from "../../tools/light/cluster.ts";
import { getOwner, listShown, listShownNodes } from "../../tools/scene/contents.ts";
import { getObjectPath } from "../../tools/scene/object-path.ts";

/**
 * Writes live objects in the engine's own format, and changes none of them. Unlike in the editor, all are in one scene then: plain
 * ids replace the object paths that links need.
 */
export async function serializeScene(
	scene: Scene,
	{ filter, complete, ...options }: SceneSerializeOptions & Required<Pick<SceneSerializeOptions, "filter" | "complete">>,
): Promise<PlainRecord> {
	const writeIds = createIdWriter(scene);
	const completeRecord = (object: object, own: PlainRecord) => {
		writeIds(object, own);
		complete(object, own);
	};
	const record = await SceneSerializer.SerializeAsync(scene, { ...options, filter, complete: completeRecord });
	writeIds(scene, record);
	// Clustered lights are in none of the scene's lists.
	for (const light of findLightCluster(scene)?.lights.filter(filter) ?? []) {
		const own = light.serialize();
		completeRecord(light, own);
		record.lights.push(own);
	}
	return record;
}

function createIdWriter(scene: Scene): (object: object, record: PlainRecord) => void {
	let ids: Map<string, string> | undefined;
	const listIds = () => {
		const objects = [...listShownNodes(scene), ...getAllLights(scene), ...listShown(scene, "particleSystems")];
		return new Map(objects.map((object) => [getObjectPath(object), object.id]));
	};
	return (object, record) => {
		const link = getOwner(object);
		const findId = (path: unknown) => {
			if (typeof path !== "string" || !path.includes("/")) {
				return undefined;
			}
			ids ??= listIds();
			return ids.get(link ? `${getObjectPath(link)}/${path}` : path) ?? ids.get(path);
		};
		const parts = [record.instances, record.spriteManager?.sprites].flatMap((list: unknown) =>
			Array.isArray(list) ? list.filter(isRecord) : [],
		);
		followObjects([record, ...parts], { get: findId });
	};
}

/** A node with its record, and each of its instances with its own, which stands within that one. */
export function withInstances<T extends Node>(node: T, record: PlainRecord): [T | InstancedMesh, PlainRecord][] {
	const instances = new Map((node as Partial<Mesh>).instances?.map((instance) => [instance.id, instance]));
	const records: PlainRecord[] = record.instances ?? [];
	return [[node, record], ...records.map((own): [InstancedMesh, PlainRecord] => [instances.get(own.id)!, own])]; // written from the same list
}
