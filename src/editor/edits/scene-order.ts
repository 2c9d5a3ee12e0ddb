import type { Light, Node, Scene } from "korvale";
import { isInstancedMesh } from "../../tools/guards/nodes.ts";
import { getShadowLists, renewLinkedCasters } from "../../tools/light/casters.ts";
import { getSiblings, listShown } from "../../tools/scene/contents.ts";
import type { EditorWindow } from "../editor-window.ts";
import { ListOrder, removeFrom } from "./list-order.ts";

/** Removed nodes are still alive, but neither in the scene nor in its clustered light container. */
export function isPresent(editor: EditorWindow, node: Node): boolean {
	const { scene, clusteredLightContainer } = editor.layout.preview;
	return node.getScene() === scene && (node._isInScene || (clusteredLightContainer?.lights as Node[] | undefined)?.includes(node) === true);
}

/** While a game runs, it is the game's scene that is edited. */
export function getSceneOf(editor: EditorWindow, nodes: readonly Node[]): Scene {
	return nodes[0]?.getScene() ?? editor.layout.preview.scene!; // edits run on a scene
}

/** All lists that can hold some of the nodes. */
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
 * Remembers where nodes stand: their parents, and their indices among the siblings and in the lists of the scene. The
 * result brings the very same nodes back there, from wherever they are by then. Those disposed since stay away.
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
			const parent = parents[index]!;
			node.parent = parent?.isDisposed() ? null : parent;
		}
		order.restore((element, list) => {
			const node = element as Node; // only nodes are remembered
			return !node.isDisposed() && (!siblings.has(list as Node[]) || getSiblings(node) === list);
		});
		if (nodes.some((node) => node._listName === "lights")) {
			renewLinkedCasters(scene); // links may have been read anew while the light was away
		}
	};
}

/** Takes nodes out of the scene, alive. The result puts them back where they stood. */
export function takeOutNodes(editor: EditorWindow, nodes: readonly Node[]): () => void {
	const { preview } = editor.layout;
	const scene = getSceneOf(editor, nodes);
	const putBack = rememberOrder(editor, nodes);
	const removed = new Set<unknown>(nodes);
	// The last ones first: lists are searched from their end.
	for (const node of nodes.toReversed()) {
		preview.clusteredLightContainer?.removeLight(node as Light); // others are not found there
		if (node._listName) {
			scene._leave(node._listName, node);
		}
		// Left under its parent, it would come back with the parent's next clone.
		if (node.parent && !removed.has(node.parent)) {
			node.parent = null;
		}
	}
	for (const list of getShadowLists(listShown(scene, "lights"))) {
		removeFrom(list, removed);
	}
	return putBack;
}
