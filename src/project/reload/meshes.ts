import {
	type AbstractMesh,
	type AssetContainer,
	CastSameShadows,
	type Mesh,
	type Node,
	type PlainRecord,
	type Scene,
	TransformNode,
} from "korvale";
import type { EditorWindow } from "../../editor/editor-window.ts";
import { loadImportedSceneFile } from "../../loader/import.ts";
import { isAbstractMesh, isAnyTransformNode, isMesh, isNode } from "../../tools/guards/nodes.ts";
import { NodeDependencies } from "../../tools/node/dependencies.ts";
import { isNodeVisibleInGraph } from "../../tools/node/metadata.ts";
import { applyTransformNodeParentingConfiguration } from "../../tools/node/parenting.ts";
import { readWithoutPreview } from "../../tools/scene/animation-preview.ts";
import { listOwn } from "../../tools/scene/contents.ts";

/** On the root of a model that follows its file: the file's path in the project. */
export const sourceAssetMetadataKey = "editorSourceAsset";

/**
 * On all other nodes of such a model, with a number; `true` in older scenes. Children without it were added by the user, and are
 * kept when the model is read again.
 */
const partKey = "editorSourceAssetPart";

type Root = TransformNode & { metadata: PlainRecord | null };

/** From now on the model follows its file. */
export function linkToSourceAsset(root: Node, relativePath: string): void {
	root.metadata = { ...root.metadata, [sourceAssetMetadataKey]: relativePath };
	for (const [index, node] of root.getDescendants().entries()) {
		node.metadata = { ...node.metadata, [partKey]: index + 1 };
	}
}

/**
 * The nodes that came with the file, except for those that were moved elsewhere. Of several nodes with the same number, only the
 * oldest came with the file, and the others are the user's copies.
 */
function listParts(root: Node): Node[] {
	const all = root.getDescendants();
	if (!all.some(({ metadata }) => metadata?.[partKey])) {
		return all;
	}
	const listBelow = (node: Node, isPart: (node: Node) => boolean): Node[] =>
		node.getChildren(isPart).flatMap((part) => [part, ...listBelow(part, isPart)]);
	const sources = new Map<unknown, Node>();
	for (const node of listBelow(root, ({ metadata }) => Boolean(metadata?.[partKey]))) {
		const mark = node.metadata?.[partKey];
		const known = sources.get(mark);
		sources.set(mark, known && known.uniqueId < node.uniqueId ? known : node);
	}
	return listBelow(root, (node) => {
		const mark = node.metadata?.[partKey];
		return mark === true || sources.get(mark) === node;
	});
}

/** What a linked scene shows of a model comes from the files of that scene. */
const listPlaced = (scene: Scene) => [...listOwn(scene, "meshes"), ...listOwn(scene, "transformNodes")];

/** Paths in the project of the models that the scene follows. */
export const listFollowedModels = (scene: Scene): Set<string> =>
	new Set(
		listPlaced(scene)
			.map(({ metadata }) => metadata?.[sourceAssetMetadataKey])
			.filter(Boolean),
	);

const listRoots = ({ meshes, transformNodes, lights }: AssetContainer): Node[] =>
	[...meshes, ...transformNodes, ...lights].filter(({ parent }) => !parent);

let running: Promise<unknown> = Promise.resolve();

/**
 * Reads the file again for each model that follows it, and replaces the old one by the new one. Only one call runs at a time,
 * since an agent and the watcher of its files may request the same reload.
 */
export function reloadMeshes(editor: EditorWindow, relativePath: string, absolutePath: string): Promise<number> {
	const reload = running.then(() => replaceMeshes(editor, relativePath, absolutePath));
	running = reload.catch(() => {});
	return reload;
}

async function replaceMeshes(editor: EditorWindow, relativePath: string, absolutePath: string): Promise<number> {
	const { scene } = editor.layout.preview;
	const isFollowing = (node: Node) => node.metadata?.[sourceAssetMetadataKey] === relativePath;
	const roots = scene ? listPlaced(scene).filter(isFollowing) : [];
	let count = 0;
	for (const root of roots as Root[]) {
		const loaded = root.isDisposed() ? null : await loadImportedSceneFile(scene!, absolutePath, editor); // it has roots
		const [first, ...others] = loaded ? listRoots(loaded) : [];
		// Somebody may have removed the model in the meantime.
		if (first && others.length === 0 && !root.isDisposed()) {
			linkToSourceAsset(first, relativePath);
			readWithoutPreview(() => replaceHierarchy(editor, root, first as Root)); // models have no light for a root
			count++;
		} else {
			loaded?.dispose();
		}
	}
	return count;
}

const transformed = ["position", "rotation", "scaling"] as const;

type Placed = TransformNode | AbstractMesh;

function takePlace(node: Placed, previous: Placed): void {
	node.parent = previous.parent;
	node.name = previous.name;
	for (const key of transformed) {
		node[key].copyFrom(previous[key]);
	}
	node.rotationQuaternion = previous.rotationQuaternion?.clone() ?? null;
	node.metadata = previous.metadata;
	node.setEnabled(previous.isEnabled(false));
}

/** Pairs the parts of two models by their names, and those that share a name in their order. */
function pairParts(previous: readonly Node[], present: readonly Node[]): [previous: Node, present: Node][] {
	const waiting = new Map<string, Node[]>();
	for (const node of present) {
		waiting.set(node.name, [...(waiting.get(node.name) ?? []), node]);
	}
	return previous.flatMap((node) => {
		const successor = waiting.get(node.name)?.shift();
		return successor ? [[node, successor]] : [];
	});
}

const isPlaced = (node: Node): node is Placed => isAbstractMesh(node) || isAnyTransformNode(node);

/** Look and transform come from the file. Metadata that the user has added is kept. */
function keepSettings(node: Node, previous: Node): void {
	const scripts = previous.metadata?.scripts ?? node.metadata?.scripts;
	node.metadata = { ...previous.metadata, ...node.metadata, ...(scripts && { scripts }) };
	if (isPlaced(node) && isPlaced(previous) && node.rotationQuaternion && !previous.rotationQuaternion) {
		// By its Euler angles: tracks that rotate it would have no effect otherwise.
		node.rotation.copyFrom(node.rotationQuaternion.toEulerAngles());
		node.rotationQuaternion = null;
	}
}

/** Passes on what the user has added to the previous object: animation tracks, a physics body and particles. */
function takeOver(node: Node, previous: Node): void {
	const animated = new Set(previous.animations.map(({ targetProperty }) => targetProperty));
	node.animations = [...previous.animations, ...node.animations.filter(({ targetProperty }) => !animated.has(targetProperty))];
	if (!isPlaced(node) || !isPlaced(previous)) {
		return;
	}
	if (previous.physicsAggregate) {
		node.physicsAggregate?.dispose();
		previous.physicsAggregate.clone(node);
	}
	const particleSystems = listOwn(node.getScene(), "particleSystems");
	const ownNames = new Set(particleSystems.filter(({ emitter }) => emitter === node).map(({ name }) => name));
	for (const system of particleSystems.filter(({ emitter, name }) => emitter === previous && !ownNames.has(name))) {
		system.emitter = node as AbstractMesh; // as its previous one
	}
}

/** Whether it carries anything that the user may have added. */
const hasAdditions = (part: Node): boolean =>
	part.animations.length > 0 || part.metadata?.scripts?.length > 0 || (isPlaced(part) && part.physicsAggregate !== null);

/**
 * Gives nodes a new parent in place of one that is removed. If there is no successor, they keep their world transform below
 * `otherwise`, and the editor's own nodes are removed.
 */
function handOn(nodes: readonly Node[], successor: Node | undefined, otherwise: Node | null): void {
	for (const node of nodes) {
		if (successor) {
			node.parent = successor;
		} else if (isNodeVisibleInGraph(node)) {
			const temporary = new TransformNode("", node.getScene());
			applyTransformNodeParentingConfiguration(node, otherwise, temporary);
			temporary.dispose();
		}
	}
}

/** Replaces a model. The new one gets the transform, name and ids of the old one, and everything that the user has added to it. */
function replaceHierarchy({ layout: { preview, inspector, animations, console } }: EditorWindow, oldRoot: Root, newRoot: Root): void {
	const { scene } = preview;
	takePlace(newRoot, oldRoot);
	const oldParts = listParts(oldRoot);
	const newParts = newRoot.getDescendants();
	const pairs = pairParts(oldParts, newParts);
	const successors = new Map<Node, Node>([[oldRoot, newRoot], ...pairs]);
	for (const [previous, node] of pairs) {
		keepSettings(node, previous);
	}
	const oldNodes = new Set<Node>([oldRoot, ...oldParts]);
	for (const part of oldNodes) {
		const others = part.getChildren((child) => !oldNodes.has(child));
		handOn(others, successors.get(part), newRoot);
		for (const { metadata } of others) {
			delete metadata?.[partKey]; // the new parts have other numbers
		}
	}
	const oldMeshes = [...oldNodes].filter(isMesh);

	// Instances are disposed with their mesh, so those that the user has created are created again.
	const instances: [previous: Node, instance: Node][] = [];
	const lost = oldParts.filter((part) => !successors.has(part) && hasAdditions(part));
	for (const mesh of oldMeshes) {
		const source = successors.get(mesh) ?? newParts.find(({ name }) => name === mesh.name);
		for (const previous of mesh.instances.filter((instance) => !oldNodes.has(instance))) {
			const instance = isMesh(source) ? (source as Mesh).createInstance(previous.name) : undefined;
			if (instance) {
				takePlace(instance, previous);
				instance.isVisible = previous.isVisible;
				instances.push([previous, instance]);
			} else if (isNodeVisibleInGraph(previous)) {
				lost.push(previous);
			}
			handOn(previous.getChildren(), instance, previous.parent);
		}
	}
	if (lost.length > 0) {
		const names = lost.map(({ name }) => `"${name}"`).join(", ");
		console.warn(`The new version of "${newRoot.name}" no longer contains ${names}: removed, with all tracks, scripts and physics bodies.`);
	}
	CastSameShadows(newRoot.getScene(), new Map(instances));
	// Only now, because the size of a body depends on the final transform.
	const replaced = [...successors, ...instances];
	for (const [previous, node] of replaced) {
		takeOver(node, previous);
	}
	const renumbered = replaced.map(([{ id, uniqueId }, node]) => ({ node, id, uniqueId }));
	const belongings = new NodeDependencies(oldNodes, oldMeshes);
	const isShown = isNode(inspector.state.editedObject) && oldNodes.has(inspector.state.editedObject);
	oldRoot.dispose();
	// Only after the old model was disposed, since two objects with the same id would replace each other's files.
	for (const { node, id, uniqueId } of renumbered) {
		Object.assign(node, { id, uniqueId });
	}
	belongings.dispose(scene!); // the old model lay in it
	if (isShown) {
		inspector.setEditedObject(newRoot);
		preview.gizmo.setAttachedObject(newRoot);
	} else if (oldNodes.has(animations.state.animatable as Node)) {
		// The animation editor can show another object than the inspector.
		animations.setEditedObject(successors.get(animations.state.animatable as Node) ?? newRoot);
	}
}
