import { type Material, type Node, type PlainRecord, type Scene, Vector3 } from "korvale";
import { isRecord } from "../kinds/files/unread-values.ts";
import { isGameRunning } from "../tools/activity.ts";
import { isDisposed } from "../tools/disposed.ts";
import { isAbstractMesh, isEditorCamera } from "../tools/guards/nodes.ts";
import { isNodeLocked } from "../tools/node/metadata.ts";
import { findShownMaterial, findShownNode, isLinked, listOwnNodes, listShownNodes } from "../tools/scene/contents.ts";
import { findByPath } from "../tools/scene/object-path.ts";
import type { MCPToolHandler } from "./handler.ts";

/** The node that the arguments mean: by its id, else by its name. */
export function resolveNode(scene: Scene, nodeId?: unknown, nodeName?: unknown): Node {
	return resolve(
		"Node",
		nodeId,
		nodeName,
		// Other files refer to objects of a linked scene by their paths.
		(id) => findByPath(listShownNodes(scene), id),
		(name) => findShownNode(scene, "name", name),
	);
}

/** For tools that change the node, or attach something to it. Objects of a linked scene are read from their own file the next time. */
export function resolveOwnNode(scene: Scene, nodeId?: unknown, nodeName?: unknown): Node {
	return refuseLinked(resolveNode(scene, nodeId, nodeName));
}

/** For tools that change what the inspector shows of the node. What is in a locked group can still be edited there. */
export function resolveEditableNode(scene: Scene, nodeId?: unknown, nodeName?: unknown): Node {
	const node = resolveOwnNode(scene, nodeId, nodeName);
	return isNodeLocked(node) ? refuseLocked(node) : node;
}

export function refuseLinked<T extends { name: string }>(object: T): T {
	if (isLinked(object)) {
		throw new Error(`"${object.name}" belongs to a linked scene and cannot be edited here.`);
	}
	return object;
}

/** Users lock what is finished, and what agents move can't be undone. A locked group holds what is in it. */
export function refuseLocked(node: Node): Node {
	for (let above: Node | null = node; above; above = above.parent) {
		if (isNodeLocked(above)) {
			const which = above === node ? `"${node.name}"` : `"${above.name}", which holds "${node.name}",`;
			throw new Error(`${which} is locked. Leave it as it is and put nothing into it, or ask the user to unlock it.`);
		}
	}
	return node;
}

/** While a tool waited, the user may have deleted it or opened another scene. */
export function checkIsThere(object: Node | Material): void {
	if (isDisposed(object)) {
		throw new Error(`"${object.name}" has left the scene meanwhile.`);
	}
}

/** An undo brings back what agents delete, as it does for users. It wouldn't for objects of the edited scene while a game runs. */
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

/** Finds an object of any kind by what agents call it. */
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

/** The same for tools that change the object. */
export const resolveOwnMaterial = (scene: Scene, materialId: unknown): Material => refuseLinked(resolveMaterial(scene, materialId));

/** Undefined when the arguments name no parent. */
export function resolveOptionalParent(scene: Scene, { parentId, parentName }: PlainRecord): Node | null {
	return parentId || parentName ? refuseEditorCamera(refuseLocked(resolveOwnNode(scene, parentId, parentName))) : null;
}

/** For what games are to have. */
export function refuseEditorCamera(node: Node): Node {
	if (isEditorCamera(node)) {
		throw new Error(`"${node.name}" is the editor's own camera, which no game has. Use one of the scene, or make it with create_camera.`);
	}
	return node;
}

/** The entry of a table under the name that an agent gives. Ignores what every object inherits, such as "constructor". */
export const findNamed = <T>(table: Readonly<Record<string, T>>, name: unknown): T | undefined =>
	typeof name === "string" && Object.hasOwn(table, name) ? table[name] : undefined;

/** Applies the agent's arguments to a new object. When that fails, the object is removed from the scene again. */
export function complete<T extends Node>(node: T, apply: (node: T) => void): T {
	try {
		apply(node);
		return node;
	} catch (error) {
		node.dispose();
		throw error;
	}
}

/** Tells an agent that a name which it has given is that of several nodes. */
export const withNamesakes =
	(handler: MCPToolHandler): MCPToolHandler =>
	(scene, data, options) => {
		const namesakes = Object.entries({ nodeId: "nodeName", parentId: "parentName" }).flatMap(([id, key]) => {
			const name = data[id] ? null : data[key];
			const count = name ? listOwnNodes(scene).filter((node) => node.name === name).length : 0;
			return count > 1 ? [`${count} nodes are called "${name}". The oldest was taken: name others by their ids.`] : [];
		});
		const tell = (answer: unknown) => (namesakes.length > 0 && isRecord(answer) ? { ...answer, namesakes } : answer);
		const answer = handler(scene, data, options);
		return answer instanceof Promise ? answer.then(tell) : tell(answer);
	};

/** The answer of most tools. */
export function toNodeSummary(node: Node): PlainRecord {
	const { position, rotation, scaling, direction } = node as PlainRecord; // only some kinds have them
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
	if (position && node.parent) {
		// The parts of models mostly hang below a root that is scaled.
		summary["positionInWorld"] = Vector3.TransformPoint(position, node.parent.getWorldMatrix()).asArray();
	}
	return isAbstractMesh(node) ? { ...summary, isVisible: node.isVisible, materialId: node.material?.id ?? null } : summary;
}
