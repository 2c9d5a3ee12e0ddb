import type { Light, Node, Scene } from "korvale";
import { isInstancedMesh, isLight } from "../../tools/guards/nodes.ts";
import { getShadowLists, noteCasters, renewCasters } from "../../tools/light/casters.ts";
import { findSuccessor } from "../../tools/node/parent-space.ts";
import { getSiblings, listShown } from "../../tools/scene/contents.ts";
import type { EditorWindow } from "../editor-window.ts";
import { ListOrder, removeFrom } from "./list-order.ts";

/** Removed nodes aren't disposed, but are neither in the scene nor in its clustered light container. */
export function isPresent(editor: EditorWindow, node: Node): boolean {
	const { scene, clusteredLightContainer } = editor.layout.preview;
	return node.getScene() === scene && (node._isInScene || (clusteredLightContainer?.lights as Node[] | undefined)?.includes(node) === true);
}

/** While a game runs, edits apply to the game's scene. */
export function getSceneOf(editor: EditorWindow, nodes: readonly Node[]): Scene {
	return nodes[0]?.getScene() ?? editor.layout.preview.scene!; // edits run on a scene
}

/** All arrays that may contain some of the nodes. */
function getLists(scene: Scene, clusteredLights: Light[], nodes: readonly Node[]): Set<unknown[]> {
	const names = new Set(nodes.map((node) => node._listName));
	return new Set<unknown[]>([
		...nodes.map(getSiblings),
		...[...names].flatMap((name) => (name ? [listShown(scene, name)] : [])),
		...nodes.filter(isInstancedMesh).map((instance) => instance.sourceMesh.instances),
		...(names.has("meshes") ? getShadowLists(listShown(scene, "lights")) : []),
		...(names.has("lights") ? [clusteredLights] : []),
	]);
}

/**
 * Remembers the parents of nodes, and their indices among the siblings and in the scene's lists. The result puts the same nodes
 * back there, wherever they are by then. Nodes that were disposed since are skipped.
 */
export function rememberOrder(editor: EditorWindow, nodes: readonly Node[]): () => void {
	const { preview } = editor.layout;
	const scene = getSceneOf(editor, nodes);
	const clusteredLights = preview.clusteredLightContainer?.lights ?? [];
	const order = new ListOrder(getLists(scene, clusteredLights, nodes), new Set(nodes));
	const parents = nodes.map((node) => node.parent);
	const siblings = new Set(nodes.map(getSiblings));
	return () => {
		for (const [index, node] of nodes.entries()) {
			if (node.isDisposed()) {
				continue;
			}
			const name = node._listName;
			if (order.has(clusteredLights, node)) {
				preview.clusteredLightContainer?.addLight(node as Light); // only lights are in there
			} else if (name && order.has(listShown(scene, name), node)) {
				preview.clusteredLightContainer?.removeLight(node as Light);
				scene._join(name, node);
			}
			node.parent = findSuccessor(parents[index]!);
		}
		order.restore((element, list) => {
			const node = element as Node; // only nodes are remembered
			return !node.isDisposed() && (!siblings.has(list as Node[]) || getSiblings(node) === list);
		});
		if (nodes.some((node) => node._listName === "lights")) {
			renewCasters(scene);
		}
	};
}

/** Removes nodes from the scene without disposing them. The result puts them back where they were. */
export function takeOutNodes(editor: EditorWindow, nodes: readonly Node[]): () => void {
	const { preview } = editor.layout;
	const scene = getSceneOf(editor, nodes);
	const putBack = rememberOrder(editor, nodes);
	const removed = new Set<unknown>(nodes);
	noteCasters(nodes.filter(isLight));
	// Back to front, since arrays are searched from their end.
	for (const node of nodes.toReversed()) {
		preview.clusteredLightContainer?.removeLight(node as Light); // other nodes aren't found there
		if (node._listName) {
			scene._leave(node._listName, node);
		}
		// Still a child of its parent, it would be cloned with it.
		if (node.parent && !removed.has(node.parent)) {
			node.parent = null;
		}
	}
	for (const list of getShadowLists(listShown(scene, "lights"))) {
		removeFrom(list, removed);
	}
	return putBack;
}
