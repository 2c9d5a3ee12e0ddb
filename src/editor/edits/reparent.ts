import type { Node, PlainRecord, Scene } from "korvale";
import { isAbstractMesh, isNode } from "../../tools/guards/nodes.ts";
import { isAnyParticleSystem } from "../../tools/guards/particles.ts";
import type { EditorWindow } from "../editor-window.ts";
import { runEdit } from "./edit.ts";
import { canMove, createMove } from "./move-nodes.ts";

/**
 * Moves the selected objects under a node, the scene (the root) or the clustered light container, as one undo entry.
 * Particle systems don't hang under anything: a mesh becomes their new emitter.
 */
export function setNewParentForGraphSelectedNodes(editor: EditorWindow, newParent: Node | Scene, keepPlace: boolean): void {
	const { graph, preview } = editor.layout;
	const selected = graph.getSelectedNodes().map((row) => row.nodeData);
	const nodes = selected.filter(isNode).filter((node) => canMove(editor, node, newParent));
	const systems: PlainRecord[] = selected.filter(isAnyParticleSystem);
	const emitters = new Map(systems.map((system) => [system, system.emitter]));
	if (!preview.scene || nodes.length + emitters.size === 0) {
		return;
	}
	const move = createMove(editor, nodes, newParent, keepPlace);
	runEdit({
		objects: [...nodes, ...systems],
		redo: () => {
			move.redo();
			for (const system of isAbstractMesh(newParent) ? systems : []) {
				system.emitter = newParent;
			}
		},
		undo: () => {
			move.undo();
			for (const [system, emitter] of emitters) {
				system.emitter = emitter;
			}
		},
	});
}
