import { type AbstractMesh, type AssetContainer, type Mesh, type Node, type PlainRecord, type Scene, TransformNode } from "korvale";
import type { EditorWindow } from "../../editor/editor-window.ts";
import { castSameShadows } from "../../kinds/clone.ts";
import { copyBody } from "../../kinds/mesh/body.ts";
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
 * On all nodes that came with it, as their number; `true` in older scenes. What has none was hung there by the user, and stays when
 * the model is read again.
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
 * What came with the file, as far as it hangs where it came. Copies have the number of their source, and are the user's, wherever
 * they hang: the source is older.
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
 * Reads the file again for each model that follows it, and replaces the old one with the new one. One after the other: of two at
 * once, as an agent and the watcher of its files may ask, one would find no model any more.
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

/** The file says how a part looks and where it is. What the user has said of it stays. */
function keepSettings(node: Node, previous: Node): void {
	const scripts = previous.metadata?.scripts ?? node.metadata?.scripts;
	node.metadata = { ...previous.metadata, ...node.metadata, ...(scripts && { scripts }) };
	if (isPlaced(node) && isPlaced(previous) && node.rotationQuaternion && !previous.rotationQuaternion) {
		// By its Euler angles: tracks that rotate it would have no effect otherwise.
		node.rotation.copyFrom(node.rotationQuaternion.toEulerAngles());
		node.rotationQuaternion = null;
	}
}

/** Tracks, a body and particles were given to the object, so they don't end with its previous model. */
function takeOver(node: Node, previous: Node): void {
	const animated = new Set(previous.animations.map(({ targetProperty }) => targetProperty));
	node.animations = [...previous.animations, ...node.animations.filter(({ targetProperty }) => !animated.has(targetProperty))];
	if (!isPlaced(node) || !isPlaced(previous)) {
		return;
	}
	if (previous.physicsAggregate) {
		node.physicsAggregate?.dispose();
		copyBody(previous, node);
	}
	const particleSystems = listOwn(node.getScene(), "particleSystems");
	const ownNames = new Set(particleSystems.filter(({ emitter }) => emitter === node).map(({ name }) => name));
	for (const system of particleSystems.filter(({ emitter, name }) => emitter === previous && !ownNames.has(name))) {
		system.emitter = node as AbstractMesh; // as its previous one
	}
}

const hasGifts = (part: Node): boolean =>
	part.animations.length > 0 || part.metadata?.scripts?.length > 0 || (isPlaced(part) && part.physicsAggregate !== null);

/**
 * Nodes follow the successor of what they hung on. Without one they stay where they are, below another parent; what the editor
 * keeps there itself ends.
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

/** The new model becomes the old one to all that know it: transform, name, ids, and what the user has given to it or hung below. */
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

	// Instances end with their mesh, and all below them with them; those that the user has put elsewhere come again.
	const instances: [previous: Node, instance: Node][] = [];
	const lost = oldParts.filter((part) => !successors.has(part) && hasGifts(part));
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
	castSameShadows(instances);
	// Once all have their transforms: bodies are as large as their nodes.
	const replaced = [...successors, ...instances];
	for (const [previous, node] of replaced) {
		takeOver(node, previous);
	}
	const renumbered = replaced.map(([{ id, uniqueId }, node]) => ({ node, id, uniqueId }));
	const belongings = new NodeDependencies(oldNodes, oldMeshes);
	const isShown = isNode(inspector.state.editedObject) && oldNodes.has(inspector.state.editedObject);
	oldRoot.dispose();
	// Only now: two objects of one number would take each other's files.
	for (const { node, id, uniqueId } of renumbered) {
		Object.assign(node, { id, uniqueId });
	}
	belongings.dispose(scene!); // the old model lay in it
	if (isShown) {
		inspector.setEditedObject(newRoot);
		preview.gizmo.setAttachedObject(newRoot);
	} else if (oldNodes.has(animations.state.animatable as Node)) {
		// Beside a material, say. Tracks that are added there would be lost.
		animations.setEditedObject(successors.get(animations.state.animatable as Node) ?? newRoot);
	}
}
