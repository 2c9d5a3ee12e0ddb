import type { Node } from "korvale";
import {
	isAbstractMesh,
	isClusteredLightContainer,
	isCollisionMesh,
	isEditorCamera,
	isInstancedMesh,
	isLight,
	isMesh,
	isNode,
} from "../../../tools/guards/nodes.ts";
import { isSceneLinkNode } from "../../../tools/guards/scene.ts";
import { isSpriteManagerNode } from "../../../tools/guards/sprites.ts";

/** What the tree asks of every node of a scene. */
export interface NodeKind {
	isNode: boolean;
	isMesh: boolean;
	isAbstractMesh: boolean;
	isInstance: boolean;
	isCollisionMesh: boolean;
	isLight: boolean;
	isEditorCamera: boolean;
	isSceneLink: boolean;
	isSpriteManager: boolean;
	isContainer: boolean;
}

const kinds = new Map<unknown, NodeKind>();

/** The guards go by the name of the class, so each class is looked at once. */
export function getNodeKind(node: Node): NodeKind {
	let kind = kinds.get(node.constructor);
	if (!kind) {
		kind = {
			isNode: isNode(node),
			isMesh: isMesh(node),
			isAbstractMesh: isAbstractMesh(node),
			isInstance: isInstancedMesh(node),
			isCollisionMesh: isCollisionMesh(node),
			isLight: isLight(node),
			isEditorCamera: isEditorCamera(node),
			isSceneLink: isSceneLinkNode(node),
			isSpriteManager: isSpriteManagerNode(node),
			isContainer: isClusteredLightContainer(node),
		};
		kinds.set(node.constructor, kind);
	}
	return kind;
}
