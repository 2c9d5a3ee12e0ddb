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
	const completeRecord = (object: object, entry: PlainRecord) => {
		writeIds(object, entry);
		complete(object, entry);
	};
	const record = await SceneSerializer.SerializeAsync(scene, { ...options, filter, complete: completeRecord });
	writeIds(scene, record);
	// Clustered lights are in none of the scene's lists.
	for (const light of findLightCluster(scene)?.lights.filter(filter) ?? []) {
		const entry = light.serialize();
		completeRecord(light, entry);
		record.lights.push(entry);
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
	const pairs = records.map((entry): [InstancedMesh, PlainRecord] => [instances.get(entry.id)!, entry]); // written from the same list
	return [[node, record], ...pairs];
}
