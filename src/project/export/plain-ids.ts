import type { PlainRecord, Scene } from "korvale";
import { isRecord } from "../../kinds/files/unread-values.ts";
import { followObjects } from "../../kinds/named-objects.ts";
import { getAllLights } from "../../tools/light/cluster.ts";
import { getOwner, listShown, listShownNodes } from "../../tools/scene/contents.ts";
import { getObjectPath } from "../../tools/scene/object-path.ts";

/**
 * In a game, all objects are in one scene. Returns a function that replaces the object paths in a record (as links need them) by
 * plain ids.
 */
export function createIdWriter(scene: Scene): (object: object, record: PlainRecord) => void {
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
