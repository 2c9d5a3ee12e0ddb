/*
 * Edits a filled scene at random until the history holds fifty steps, and records a snapshot of
 * the scene after each new step. It then undoes all of them and redoes them, and expects the
 * snapshot that belongs to each length of the history. One scene tree lives through the whole run,
 * and after every recorded edit, undo and redo its rows must equal those of a tree built from
 * nothing.
 */
import {
	Animation,
	AnimationGroup,
	Bone,
	DirectionalLight,
	FreeCamera,
	type Light,
	type Mesh,
	MeshBuilder,
	type Node,
	PointLight,
	ShadowGenerator,
	Skeleton,
	TransformNode,
	Vector3,
} from "korvale";
import { beforeEach, expect, test, vi } from "vitest";
import { createRandom, editAtRandom, getSceneNodes } from "../../../tests/support/random-edits.ts";
import { createSelectingEditor, type SelectingEditor } from "../../../tests/support/selecting-editor.ts";
import { isAbstractMesh, isMesh, isNode } from "../../tools/guards/nodes.ts";
import { clearUndoRedo, redo, stack, undo } from "../../tools/undoredo.ts";
import { SceneTree } from "../layout/graph/scene-tree.ts";
import type { GraphTreeNode } from "../layout/graph/tree-node.ts";

vi.mock("desktop-shell/page", () => import("../../../tests/support/file-shell.ts"));

// The history belongs to its module, not to an editor, so the steps of one seed would count
// towards the fifty of the next.
beforeEach(clearUndoRedo);

/** Some of everything: a tree of boxes, instances, lights with shadows, held lights, a skeleton, animations. */
function fillScene({ editor, scene }: SelectingEditor, heldLightParent: number) {
	const sun = new DirectionalLight("sun", new Vector3(0, -1, 0), scene);
	const shadows = new ShadowGenerator(64, sun).getShadowMap()!.renderList!;
	const nodes: Node[] = [];
	for (let index = 0; index < 12; index++) {
		const node = index % 4 === 3 ? new TransformNode(`group ${index}`, scene) : MeshBuilder.CreateBox(`box ${index}`, {}, scene);
		node.position.set(index, 2 * index, 0);
		node.rotation.y = index / 3;
		// The index gives a small tree: 0 and 1 stay at the top since nodes[-1] is undefined, 2
		// and 3 go below node 0, and 10 and 11 below node 4.
		node.parent = nodes[Math.floor(index / 2) - 1] ?? null;
		nodes.push(node);
		if (isAbstractMesh(node)) {
			shadows.push(node);
		}
	}
	const source = nodes[1] as Mesh; // a box
	source.createInstance("instance").parent = nodes[3]!;
	source.createInstance("other instance");
	source.skeleton = new Skeleton("skeleton", "skeleton", scene);
	new Bone("bone", source.skeleton);
	const group = new AnimationGroup("group", scene);
	for (const node of nodes.slice(0, 4)) {
		group.addTargetedAnimation(new Animation("x", "position.x", 60, Animation.ANIMATIONTYPE_FLOAT), node);
	}
	for (const name of ["lamp", "torch", "candle"]) {
		const light = new PointLight(name, new Vector3(1, 2, 3), scene);
		// With -1 nothing is found and the torch stays at the top level; with 2 it hangs under box
		// 2. The candle is held by the container too, but has no parent.
		light.parent = name === "torch" ? (nodes[heldLightParent] ?? null) : null;
		if (name !== "lamp") {
			editor.layout.preview.clusteredLightContainer!.addLight(light);
		}
	}
	new FreeCamera("eye", Vector3.Zero(), scene);
	for (const node of getSceneNodes(editor)) {
		node.metadata ??= {};
	}
}

/** All that a user could see or save, in its order. */
function describeScene({ editor, scene }: SelectingEditor) {
	// Lists are kept as ids in their order, so a node that comes back at another index fails the
	// comparison.
	const ids = (nodes: { id: string }[]) => nodes.map((node) => node.id);
	const describe = (node: Node) => ({ ...node.serialize(), parentId: node.parent?.id, children: ids(node.getChildren()) });
	const held = editor.layout.preview.clusteredLightContainer!.lights;
	// Checking whether a mesh is locked adds an empty record to it, and followers do that at any time.
	for (const node of scene.meshes) {
		node.metadata ??= {};
	}
	return {
		roots: ids(scene.rootNodes),
		nodes: [...scene.meshes, ...scene.transformNodes, ...scene.lights, ...scene.cameras, ...held].map(describe),
		held: ids(held),
		shadows: scene.lights.map((light: Light) => ids(light.getShadowGenerator()?.getShadowMap()?.renderList ?? [])),
		instances: scene.meshes.filter(isMesh).map((mesh) => ids(mesh.instances)),
		skeletons: ids(scene.skeletons),
		animations: scene.animationGroups.map((group) => group.serialize()),
	};
}

const filters = { search: "", showOnlyLights: false, showOnlyDecals: false, showOnlyScriptAttached: false, hideInstancedMeshes: false };

/** The rows of the tree, with their depth. */
function listRows(tree: SceneTree, { editor, scene }: SelectingEditor): string[] {
	tree.update(scene, editor.layout.preview.clusteredLightContainer, filters);
	// A tab per level makes a row below the wrong parent differ, even where the sequence of ids is
	// the same.
	const list = (rows: readonly GraphTreeNode[], indent: string): string[] =>
		rows.flatMap((row) => [`${indent}${row.id}`, ...list(row.childNodes ?? [], `${indent}\t`)]);
	return list(tree.rows, "");
}

test.each([1, 2, 3, 4])("fifty random edits, fifty undos and fifty redos pass through the same states (seed %i)", (seed) => {
	const window = createSelectingEditor();
	// Half of the runs start without a clustered light that hangs under a node: such a one has two rows.
	fillScene(window, seed % 2 === 0 ? 2 : -1);
	const random = createRandom(seed);
	const states = [describeScene(window)];
	const tree = new SceneTree();
	const checkRows = (edit: string) => expect(listRows(tree, window), `rows after ${edit}`).toEqual(listRows(new SceneTree(), window));
	const done: string[] = [];
	while (stack.length < 50) {
		const nodes = getSceneNodes(window.editor).filter((node) => isNode(node) && node.getClassName() !== "EditorCamera");
		const edit = editAtRandom(window, nodes, random);
		// The first state belongs to an empty history, so both lengths are equal just after an
		// edit has added a step. With 3 steps there are 4 states: a fourth step makes it 4 and 4,
		// while an edit without a step leaves 3 and 4 and isn't recorded.
		if (stack.length === states.length) {
			states.push(describeScene(window));
			done.push(edit);
			checkRows(edit);
		}
	}
	// states[index] is the scene before done[index]: the first undo takes back done[49] and must
	// give states[49], the last one states[0].
	for (let index = 49; index >= 0; index--) {
		undo();
		expect(describeScene(window), `undo of ${done[index]}`).toEqual(states[index]);
		checkRows(`undo of ${done[index]}`);
	}
	for (let index = 1; index <= 50; index++) {
		redo();
		expect(describeScene(window), `redo of ${done[index - 1]}`).toEqual(states[index]);
		checkRows(`redo of ${done[index - 1]}`);
	}
});
