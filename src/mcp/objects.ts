import type { Material, Node, PlainRecord, Scene } from "korvale";
import { isGameRunning } from "../tools/activity.ts";
import { isDisposed } from "../tools/disposed.ts";
import { isAbstractMesh, isEditorCamera } from "../tools/guards/nodes.ts";
import { findShownMaterial, findShownNode, isLinked, listShownNodes } from "../tools/scene/contents.ts";
import { findByPath } from "../tools/scene/object-path.ts";

/** The node that the arguments mean: by its id, else by its name. */
export function resolveNode(scene: Scene, nodeId?: unknown, nodeName?: unknown): Node {
	return resolve(
		"Node",
		nodeId,
		nodeName,
		// What a link shows stands in files by its path.
		(id) => findByPath(listShownNodes(scene), id),
		(name) => findShownNode(scene, "name", name),
	);
}

/** For tools that change the node, or build on it. What a linked scene has brought is read anew at the next opening. */
export function resolveOwnNode(scene: Scene, nodeId?: unknown, nodeName?: unknown): Node {
	return refuseLinked(resolveNode(scene, nodeId, nodeName));
}

export function refuseLinked<T extends { name: string }>(object: T): T {
	if (isLinked(object)) {
		throw new Error(`"${object.name}" belongs to a linked scene and cannot be edited here.`);
	}
	return object;
}

/** While a tool waited, the user may have deleted it or opened another scene. */
export function checkIsThere(object: Node | Material): void {
	if (isDisposed(object)) {
		throw new Error(`"${object.name}" has left the scene meanwhile.`);
	}
}

/** What agents delete comes back as what the user deletes. While a game runs, nothing of the edited scene would. */
export function checkCanDelete(): void {
	if (isGameRunning()) {
		throw new Error("While the scene plays nothing can be deleted, since the user could not take it back. Stop it first.");
	}
}

export function resolveMaterial(scene: Scene, materialId?: unknown, materialName?: unknown): Material {
	return resolve(
		"Material",
		materialId,
		materialName,
		(id) => findShownMaterial(scene, "id", id),
		(name) => findShownMaterial(scene, "name", name),
	);
}

/** Finds an object of any kind in the way in which agents name them. */
export function resolve<T>(
	kind: string,
	id: unknown,
	name: unknown,
	findById: (id: string) => T | null | undefined,
	findByName: (name: string) => T | null | undefined,
): T {
	const found = (typeof id === "string" && id && findById(id)) || (typeof name === "string" && name && findByName(name));
	if (!found) {
		throw new Error(`${kind} not found: ${id || name || "the call names none"}`);
	}
	return found;
}

/** For tools that change it. */
export const resolveOwnMaterial = (scene: Scene, materialId: unknown): Material => refuseLinked(resolveMaterial(scene, materialId));

/** Nothing when the arguments name no parent. */
export function resolveOptionalParent(scene: Scene, { parentId, parentName }: PlainRecord): Node | null {
	const parent = parentId || parentName ? resolveOwnNode(scene, parentId, parentName) : null;
	if (parent && isEditorCamera(parent)) {
		throw new Error(`"${parent.name}" is the editor's own camera, which no game has. Use one of the scene, or make it with create_camera.`);
	}
	return parent;
}

/** What a table has under the name that an agent gives, and nothing that every object has, such as "constructor". */
export const findNamed = <T>(table: Readonly<Record<string, T>>, name: unknown): T | undefined =>
	typeof name === "string" && Object.hasOwn(table, name) ? table[name] : undefined;

/** Gives a new object what an agent wants of it. Where that is impossible, nothing half-made stays in the scene. */
export function complete<T extends Node>(node: T, apply: (node: T) => void): T {
	try {
		apply(node);
		return node;
	} catch (error) {
		node.dispose();
		throw error;
	}
}

/** What most tools answer. */
export function toNodeSummary(node: Node): PlainRecord {
	const { position, rotation, scaling, direction } = node as PlainRecord; // some kinds have some of them
	const summary: PlainRecord = {
		id: node.id,
		name: node.name,
		className: node.getClassName(),
		isEnabled: node.isEnabled(false),
		parentId: node.parent?.id ?? null,
	};
	for (const [name, value] of Object.entries({ position, rotation, scaling, direction })) {
		if (value) {
			summary[name] = value.asArray();
		}
	}
	return isAbstractMesh(node) ? { ...summary, isVisible: node.isVisible, materialId: node.material?.id ?? null } : summary;
}
