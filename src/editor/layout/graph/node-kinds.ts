import type { Node } from "korvale";
import { getKind } from "../../../kinds/index.ts";
import type { ObjectKind } from "../../../kinds/kind.ts";
import { isClusteredLightContainer, isInstancedMesh, isLight, isMesh, isNode } from "../../../tools/guards/nodes.ts";

/** The properties of a kind that the tree needs for every node of a scene. */
export interface NodeKind extends Pick<ObjectKind, "getHeld"> {
	hasRow: boolean;
	isNode: boolean;
	isMesh: boolean;
	isInstance: boolean;
	isLight: boolean;
	isContainer: boolean;
}

const nodeKinds = new Map<unknown, NodeKind>();

/** Looked up once for each class, since the kind depends on the class name. */
export function getNodeKind(node: Node): NodeKind {
	let nodeKind = nodeKinds.get(node.constructor);
	if (!nodeKind) {
		const kind = getKind(node);
		nodeKind = {
			...kind,
			hasRow: !kind || kind.icon !== undefined,
			isNode: isNode(node),
			isMesh: isMesh(node),
			isInstance: isInstancedMesh(node),
			isLight: isLight(node),
			isContainer: isClusteredLightContainer(node),
		};
		nodeKinds.set(node.constructor, nodeKind);
	}
	return nodeKind;
}
