import { type InstancedMesh, type Mesh, type Node, type Quaternion, type Scene, Tools, TransformNode, type Vector3 } from "korvale";
import { isAbstractMesh, isInstancedMesh, isMesh, isNode } from "../../../tools/guards/nodes.ts";
import { getCollisionMeshFor } from "../../../tools/mesh/collision.ts";
import { cloneNode } from "../../../tools/node/clone.ts";
import { configureImportedNodeIds } from "../../../tools/node/imported.ts";
import {
	applyNodeParentingConfiguration,
	applyTransformNodeParentingConfiguration,
	getNodeParentingConfiguration,
} from "../../../tools/node/parenting.ts";
import { cloneJSObject } from "../../../tools/tools.ts";
import { registerUndoRedo } from "../../../tools/undoredo.ts";
import type { Editor } from "../../main.tsx";
import { selectAfterEdit } from "./select-after-edit.ts";
import type { GraphObject } from "./tree-node.ts";

/** Copied, cut and transform-copied objects of one window. Nothing goes to the system's clipboard. */
export class NodeClipboard {
	private _copied: GraphObject[] = [];
	private _cut: GraphObject[] = [];
	private _transformSource: Node | null = null;

	constructor(private readonly editor: Editor) {}

	get isEmpty(): boolean {
		return this._copied.length === 0 && this._cut.length === 0;
	}

	get hasTransform(): boolean {
		return this._transformSource !== null;
	}

	copy(objects: GraphObject[]): void {
		this._copied = objects;
		this._cut = [];
	}

	cut(objects: GraphObject[]): void {
		this._cut = objects;
		this._copied = [];
	}

	copyTransform(node: Node): void {
		this._transformSource = node;
	}

	/** Moves what was cut, or adds clones of what was copied. With `keepPlace` the world transforms stay. */
	paste(target: Node | null, keepPlace: boolean): void {
		const scene = this.editor.layout.preview.scene;
		if (!scene) {
			return;
		}
		// What was disposed since, or belongs to another scene, is no longer there to paste.
		const alive = (object: GraphObject): object is Node => isNode(object) && !object.isDisposed() && object.getScene() === scene;
		if (this._cut.length > 0) {
			pasteCutNodes(this.editor, scene, this._cut.filter(alive), target, keepPlace);
		} else if (this._copied.length > 0) {
			pasteCopies(this.editor, scene, this._copied.filter(alive), target, keepPlace);
		}
	}

	pasteTransform(target: Node): void {
		const source = this._transformSource;
		if (source && !source.isDisposed()) {
			pasteTransform(this.editor, source, target);
		}
	}
}

function pasteCutNodes(editor: Editor, scene: Scene, cut: Node[], target: Node | null, keepPlace: boolean) {
	const nodes = cut.filter((node) => node !== target && !target?.isDescendantOf(node));
	if (nodes.length === 0) {
		return;
	}
	const before = nodes.map(getNodeParentingConfiguration);
	registerUndoRedo({
		executeRedo: true,
		redo: () =>
			withTemporaryNode(scene, (temporary) => {
				for (const node of nodes) {
					if (keepPlace) {
						applyTransformNodeParentingConfiguration(node, target, temporary);
					} else {
						node.parent = target;
					}
				}
			}),
		undo: () => {
			for (const [index, node] of nodes.entries()) {
				applyNodeParentingConfiguration(node, before[index]!);
			}
		},
		action: () => void editor.layout.graph.refresh(),
	});
}

function pasteCopies(editor: Editor, scene: Scene, copied: Node[], target: Node | null, keepPlace: boolean) {
	if (copied.length === 0) {
		return;
	}
	let clones: Node[] = [];
	registerUndoRedo({
		executeRedo: true,
		redo: () =>
			withTemporaryNode(scene, (temporary) => {
				for (const node of copied) {
					const clone = cloneWithChildren(editor, scene, node, clones);
					if (!clone || !target) {
						continue;
					}
					if (keepPlace) {
						applyTransformNodeParentingConfiguration(clone, target, temporary);
					} else {
						clone.parent = target;
					}
				}
			}),
		undo: () => {
			for (const clone of clones) {
				clone.dispose();
			}
			clones = [];
		},
		action: () => void selectAfterEdit(editor, clones[0] ?? null),
	});
}

/** An error ends the step; what was done before it stays undoable. */
function withTemporaryNode(scene: Scene, run: (temporary: TransformNode) => void) {
	const temporary = new TransformNode("tempParent", scene);
	try {
		run(temporary);
	} catch (error) {
		console.error(error);
	} finally {
		temporary.dispose();
	}
}

function cloneWithChildren(editor: Editor, scene: Scene, node: Node, clones: Node[]): Node | null {
	const children = node.getChildren();
	const clone = cloneOne(editor, scene, node);
	if (clone) {
		clones.push(clone);
	}
	for (const child of children) {
		const childClone = cloneWithChildren(editor, scene, child, clones);
		if (childClone && clone) {
			childClone.parent = clone;
		}
	}
	return clone;
}

function cloneOne(editor: Editor, scene: Scene, node: Node): Node | null {
	const clone = isMesh(node) || isInstancedMesh(node) ? createInstanceCopy(node) : cloneNode(editor, node, { doNotCloneChildren: true });
	if (!clone) {
		return null;
	}
	configureImportedNodeIds(clone);
	if (isAbstractMesh(clone)) {
		for (const light of scene.lights) {
			light.getShadowGenerator()?.getShadowMap()?.renderList?.push(clone);
		}
	}
	return clone as Node;
}

const instanceSuffix = " (Instanced Mesh)";

/** Copies of meshes are instances: they cost next to nothing and follow their source. */
function createInstanceCopy(source: Mesh | InstancedMesh): InstancedMesh {
	const mesh = isInstancedMesh(source) ? source.sourceMesh : source;
	const name = isInstancedMesh(source) ? source.name : `${source.name.replace(instanceSuffix, "")}${instanceSuffix}`;
	const instance = mesh.createInstance(name);
	instance.id = Tools.RandomId();
	instance.isPickable = source.isPickable;
	instance.isVisible = source.isVisible;
	instance.setEnabled(source.isEnabled(false));
	instance.position.copyFrom(source.position);
	instance.rotation.copyFrom(source.rotation);
	instance.scaling.copyFrom(source.scaling);
	instance.rotationQuaternion = source.rotationQuaternion?.clone() ?? null;
	instance.billboardMode = source.billboardMode;
	instance.parent = source.parent;
	try {
		instance.metadata = source.metadata && cloneJSObject(source.metadata);
	} catch {
		// A record that can't be copied stays with its owner.
	}
	getCollisionMeshFor(mesh)?.updateInstances(mesh);
	return instance;
}

type TransformValues = { [K in "position" | "rotation" | "scaling" | "direction"]?: Vector3 } & { rotationQuaternion?: Quaternion | null };

const vectors = ["position", "rotation", "scaling", "direction"] as const;

function pasteTransform(editor: Editor, sourceNode: Node, targetNode: Node) {
	// Lights and cameras have only some of these members; each is looked for on the live object.
	const source = sourceNode as unknown as TransformValues;
	const target = targetNode as unknown as TransformValues;
	const before = new Map(vectors.map((name) => [name, target[name]?.clone()]));
	const quaternionBefore = target.rotationQuaternion?.clone() ?? null;

	registerUndoRedo({
		executeRedo: true,
		redo: () => {
			for (const name of vectors) {
				if (source[name] && target[name]) {
					target[name].copyFrom(source[name]);
				}
			}
			if (source.rotationQuaternion && "rotationQuaternion" in target) {
				target.rotationQuaternion = source.rotationQuaternion.clone();
			}
		},
		undo: () => {
			for (const name of vectors) {
				const value = before.get(name);
				if (value) {
					target[name]?.copyFrom(value);
				}
			}
			if ("rotationQuaternion" in target) {
				target.rotationQuaternion = quaternionBefore?.clone() ?? null;
			}
		},
	});
	editor.layout.inspector.refresh();
}
