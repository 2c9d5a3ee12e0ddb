import { type AnimationGroup, type AssetContainer, CastSameShadows, type Node, type TransformNode } from "korvale";
import type { EditorWindow } from "../../editor/editor-window.ts";
import { copyNode } from "../../kinds/copy-node.ts";
import { noteNewShape } from "../../kinds/mesh/new-shapes.ts";
import { loadImportedSceneFile } from "../../loader/import.ts";
import { isAbstractMesh, isCollisionInstancedMesh, isCollisionMesh, isInstancedMesh, isMesh, isNode } from "../../tools/guards/nodes.ts";
import { listInnerTargets, NodeDependencies } from "../../tools/node/dependencies.ts";
import { isNodeVisibleInGraph } from "../../tools/node/metadata.ts";
import { carry } from "../../tools/node/parent-space.ts";
import { readWithoutPreview } from "../../tools/scene/animation-preview.ts";
import { byAge, listOwn } from "../../tools/scene/contents.ts";
import { renewHeldMeshes } from "../load/renew-meshes.ts";
import {
	countAsAdded,
	getNote,
	getNumber,
	getPaths,
	isPlaced,
	linkToSourceAsset,
	listParts,
	listPlaced,
	listTargets,
	type Placed,
	pairParts,
	sourceAssetMetadataKey,
} from "./followed-model.ts";
import { keepSettings, placeRoot, takeOver, takePlace } from "./kept-settings.ts";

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

/**
 * The model whose meshes a pasted copy shows. Null if the copy has own ones, or parts that were taken out of the other model.
 */
function findOriginal(copy: TransformNode, roots: readonly TransformNode[]): TransformNode | null {
	const parts = [copy, ...listParts(copy)];
	const sources = parts.filter(isInstancedMesh).map(({ sourceMesh }) => sourceMesh);
	const original = roots.find((root) => root !== copy && sources.every((source) => source === root || source.isDescendantOf(root)));
	return sources.length > 0 && !parts.some(isMesh) && original ? original : null;
}

async function replaceMeshes(editor: EditorWindow, relativePath: string, absolutePath: string): Promise<number> {
	const { scene } = editor.layout.preview;
	const isFollowing = (node: Node) => node.metadata?.[sourceAssetMetadataKey] === relativePath;
	// Copies come before the older models that they show: they would go with the meshes of those.
	const roots = (scene ? listPlaced(scene).filter(isFollowing) : []).sort(byAge).reverse() as TransformNode[];
	const originals = new Map(roots.map((root) => [root, findOriginal(root, roots)]));
	let count = 0;
	for (const root of roots.filter((root) => !originals.get(root))) {
		const loaded = root.isDisposed() ? null : await loadImportedSceneFile(scene!, absolutePath, editor); // it has roots
		const [first, ...others] = loaded ? listRoots(loaded) : [];
		// Somebody may have removed the model in the meantime.
		if (first && others.length === 0 && !root.isDisposed()) {
			linkToSourceAsset(first, relativePath);
			const copies = roots.filter((copy) => originals.get(copy) === root && !copy.isDisposed());
			readWithoutPreview(() => {
				for (const copy of copies) {
					replaceHierarchy(editor, copy, copyNode(editor, first, 1)[0] as TransformNode);
				}
				replaceHierarchy(editor, root, first as TransformNode); // models have no light for a root
			});
			count += 1 + copies.length;
		} else {
			loaded?.dispose();
		}
	}
	if (scene && count > 0) {
		renewHeldMeshes(scene);
	}
	return count;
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
		} else if (isCollisionMesh(node) || isCollisionInstancedMesh(node)) {
			node.dispose(); // an unseen wall otherwise
		} else if (isNodeVisibleInGraph(node)) {
			carry(node, otherwise);
		}
	}
}

/** Parts that the user has deleted, or taken out of the model, stay away. Returns their names. */
function leaveOut(root: TransformNode, missing: ReadonlySet<string>): string[] {
	const paths = getPaths(root)!; // it was just linked
	const left = root.getDescendants().filter((part) => missing.has(paths[getNumber(part) - 1]!));
	const removed = new Set<unknown>(left);
	const belongings = new NodeDependencies(new Set(left), left.filter(isMesh));
	for (const group of listOwn(root.getScene(), "animationGroups")) {
		group.targetedAnimations = group.targetedAnimations.filter(({ target }) => !removed.has(target));
	}
	for (const part of left) {
		handOn(part.getChildren(), undefined, part.parent);
		part.dispose();
	}
	belongings.dispose(root.getScene());
	return left.map(({ name }) => name);
}

/** What animations of the previous parts move from now on: the parts, their bones and morph targets. */
function findTargets(successors: ReadonlyMap<Node, Node>): Map<object, object> {
	const targets = new Map<object, object>(successors);
	for (const [previous, node] of successors) {
		if (isMesh(previous) && isMesh(node)) {
			const present = new Map(listInnerTargets(node).map((target) => [target.name, target]));
			for (const target of listInnerTargets(previous)) {
				const successor = present.get(target.name);
				successor && targets.set(target, successor);
			}
		}
	}
	return targets;
}

/**
 * The file's own animation groups are replaced by its new ones, which get their names and numbers: the result pairs them. All others
 * go on with the new parts.
 */
function replaceGroups(
	oldRoot: TransformNode,
	oldTargets: ReadonlySet<unknown>,
	newTargets: ReadonlySet<unknown>,
	successors: ReadonlyMap<object, object>,
) {
	const own = listOwn(oldRoot.getScene(), "animationGroups");
	const brought = new Set(own.filter(({ targetedAnimations: [first] }) => first && newTargets.has(first.target)));
	const known = new Set<number>();
	const pairs: [previous: AnimationGroup, present: AnimationGroup][] = [];
	const isOld = ({ target }: AnimationGroup["targetedAnimations"][number]) => oldTargets.has(target);
	for (const group of own.filter((group) => !brought.has(group) && group.targetedAnimations.some(isOld))) {
		const isOfFile = getNote(group) !== undefined && !known.has(getNumber(group)); // else a copy that the user has made
		known.add(getNumber(group));
		const fileName = isOfFile ? getNote(group)!.name : getPaths(oldRoot) ? undefined : group.name;
		const successor = [...brought].find((other) => getNote(other)?.name === fileName);
		if (successor) {
			brought.delete(successor);
			successor.name = group.name;
			successor.doNotSerialize = group.doNotSerialize;
			pairs.push([group, successor]);
			group.dispose();
		} else if (!isOfFile) {
			group.targetedAnimations = group.targetedAnimations.flatMap((targeted) => {
				const target = isOld(targeted) ? successors.get(targeted.target) : targeted.target;
				return target ? { ...targeted, target } : [];
			});
			if (group.targetedAnimations.length === 0) {
				group.dispose();
			}
		}
	}
	return pairs;
}

/** With a second material, a part of some formats is no longer a mesh, but a node with several below it. */
function copyPart(editor: EditorWindow, part: Node | undefined): Placed | undefined {
	const copy = isMesh(part) ? part.createInstance(part.name) : part && copyNode(editor, part, 1)[0];
	return copy && isPlaced(copy) ? copy : undefined;
}

/** Replaces a model. The new one gets the transform, name and ids of the old one, and everything that the user has added to it. */
function replaceHierarchy(editor: EditorWindow, oldRoot: TransformNode, newRoot: TransformNode): void {
	const { preview, inspector, animations, console } = editor.layout;
	const { scene } = preview;
	const oldParts = listParts(oldRoot);
	const formerPaths = getPaths(oldRoot) ?? [];
	const paths = new Map(oldParts.map((part) => [part, formerPaths[getNumber(part) - 1]!])); // undefined for older models
	const present = new Set(paths.values());
	for (const part of newRoot.getDescendants()) {
		paths.set(part, getPaths(newRoot)![getNumber(part) - 1]!); // it was just linked
	}
	const leftOut = leaveOut(newRoot, new Set(formerPaths.filter((path) => !present.has(path))));
	if (leftOut.length > 0) {
		console.log(`The new version of "${oldRoot.name}" comes without what was removed from it here: ${leftOut.join(", ")}`);
	}
	placeRoot(newRoot, oldRoot);
	const newParts = newRoot.getDescendants();
	const pairs = pairParts(oldParts, newParts, [(part) => paths.get(part)]);
	const successors = new Map<Node, Node>([[oldRoot, newRoot], ...pairs]);
	for (const [previous, node] of pairs) {
		keepSettings(node, previous);
	}
	const oldNodes = new Set<Node>([oldRoot, ...oldParts]);
	const oldMeshes = [...oldNodes].filter(isMesh);

	// Instances are disposed with their mesh, so those that the user has created are created again.
	const instances: [previous: Node, instance: Node][] = [];
	const lost = oldParts.filter((part) => !successors.has(part) && hasAdditions(part));
	for (const mesh of oldMeshes) {
		const source = successors.get(mesh) ?? newParts.find(({ name }) => name === mesh.name);
		for (const previous of mesh.instances.filter((instance) => !oldNodes.has(instance))) {
			const instance = copyPart(editor, source);
			if (instance) {
				takePlace(instance, previous);
				if (isAbstractMesh(instance)) {
					instance.isVisible = previous.isVisible;
				}
				instances.push([previous, instance]);
			} else if (isNodeVisibleInGraph(previous)) {
				lost.push(previous);
			}
			handOn(previous.getChildren(), instance, previous.parent);
		}
	}
	for (const part of oldNodes) {
		const others = part.getChildren((child) => !oldNodes.has(child));
		handOn(others, successors.get(part), newRoot);
		others.forEach(countAsAdded); // the new parts have other numbers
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
	const [oldTargets, newTargets] = [[...oldNodes], [newRoot, ...newParts]].map(listTargets);
	const groups = replaceGroups(oldRoot, oldTargets!, newTargets!, findTargets(successors));
	const renumbered = [...replaced, ...groups].map(([{ id, uniqueId }, node]) => ({ node, id, uniqueId }));
	const belongings = new NodeDependencies(oldNodes, oldMeshes);
	const isShown = isNode(inspector.state.editedObject) && oldNodes.has(inspector.state.editedObject);
	oldRoot.dispose();
	// Only after the old model was disposed, since two objects with the same id would replace each other's files.
	for (const { node, id, uniqueId } of renumbered) {
		Object.assign(node, { id, uniqueId });
	}
	belongings.dispose(scene!); // the old model lay in it
	noteNewShape(newParts.filter(isMesh));
	if (isShown) {
		inspector.setEditedObject(newRoot);
		preview.gizmo.setAttachedObject(newRoot);
	} else if (oldNodes.has(animations.state.animatable as Node)) {
		// The animation editor can show another object than the inspector.
		animations.setEditedObject(successors.get(animations.state.animatable as Node) ?? newRoot);
	}
}
