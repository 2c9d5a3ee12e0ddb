import type { Node } from "korvale";
import { isAbstractMesh, isCollisionInstancedMesh, isCollisionMesh, isNode } from "../../tools/guards/nodes.ts";
import { NodeDependencies } from "../../tools/node/dependencies.ts";
import { isNodeVisibleInGraph } from "../../tools/node/metadata.ts";
import { isLinked } from "../../tools/scene/contents.ts";
import { toast } from "../../ui/toaster.tsx";
import type { EditorWindow } from "../editor-window.ts";
import type { GraphObject } from "../graph-object.ts";
import { runEdit } from "./edit.ts";
import type { LateArrival } from "./late-arrival.ts";
import { createMove } from "./move-nodes.ts";
import { describeLoss, listInstancesElsewhere } from "./remove.ts";
import { isPresent } from "./scene-order.ts";
import { selectObject } from "./select-object.ts";
import { takeOut } from "./take-out.ts";

/**
 * Creates objects as one undo step and selects the first of them. Undo removes them, and redo brings the same objects back, so
 * that later edits of them can be redone too. With `arrival`, it neither disturbs the user nor ends redo. They are disposed once no step can bring them back.
 * `batch`: the same for all that the user brings at once, since it takes a single undo.
 */
export function createObjects(editor: EditorWindow, create: () => GraphObject[], arrival?: LateArrival, batch?: object): void {
	const created: GraphObject[] = [];
	const taken: object[] = [];
	const brought = new Set<Node>();
	let putBack: (() => void) | null = null;
	let isThere = false;
	let isWanted = arrival?.() ?? true;
	runEdit({
		keepsRedo: arrival !== undefined,
		batch,
		objects: created,
		kept: taken,
		redo: () => {
			if (putBack) {
				putBack();
			} else {
				created.push(...create());
				for (const node of withDescendants(created)) {
					brought.add(node);
				}
			}
			isThere = true;
		},
		undo: () => {
			const hangBack = leaveOthers(editor, brought);
			const instances = listInstancesElsewhere(created).filter((instance) => !brought.has(instance));
			const bringBack = takeOut(editor, created, taken);
			const loss = describeLoss(instances, "was undone", "Redo");
			if (loss) {
				toast.info(loss);
			}
			putBack = () => {
				bringBack();
				hangBack();
			};
			isThere = false;
		},
		action: () => {
			if (isThere && created[0] && isWanted) {
				selectObject(editor, created[0]);
			}
			isWanted = true;
		},
		onLost: () => isThere || disposeAll(editor, created),
	});
}

const withDescendants = (objects: readonly GraphObject[]) => objects.filter(isNode).flatMap((node) => [node, ...node.getDescendants()]);

/**
 * When new objects are removed by an undo, children that were added without an undo step (by an agent, say) stay in the scene at
 * the same position. The result makes them children again, unless somebody has moved them since.
 */
function leaveOthers(editor: EditorWindow, brought: ReadonlySet<Node>): () => void {
	// Children that belong to the editor or to a linked scene are no one's work, and the shape in which a mesh collides goes with it.
	const isOther = (node: Node) =>
		!brought.has(node) && !isLinked(node) && isNodeVisibleInGraph(node) && !isCollisionMesh(node) && !isCollisionInstancedMesh(node);
	const left = [...brought].flatMap((parent) => {
		const others = parent.getChildren(isOther);
		if (others.length === 0) {
			return [];
		}
		let outside = parent.parent;
		while (outside && brought.has(outside)) {
			outside = outside.parent;
		}
		createMove(editor, others, outside, true).redo();
		return others.map((node) => ({ node, parent, outside }));
	});
	return () => {
		for (const { node, parent, outside } of left) {
			if (node.parent === outside && !node.isDisposed() && isPresent(editor, node)) {
				createMove(editor, [node], parent, true).redo();
			}
		}
	};
}

/** For what no step can bring back. Includes materials, textures and skeletons that came along: a model can bring many. */
export function disposeAll({ layout: { preview } }: EditorWindow, objects: readonly GraphObject[]) {
	const nodes = withDescendants(objects);
	const belongings = new NodeDependencies(new Set(nodes), nodes.filter(isAbstractMesh));
	for (const object of objects) {
		(object as Node).dispose(); // everything that can be created can be disposed
	}
	if (preview.scene) {
		belongings.dispose(preview.scene);
	}
}
