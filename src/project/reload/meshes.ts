import {
	type AbstractMesh,
	type AnimationGroup,
	type AssetContainer,
	BaseTexture,
	CastSameShadows,
	type Material,
	type Node,
	type PlainRecord,
	type Scene,
	type Texture,
	type TransformNode,
} from "korvale";
import type { EditorWindow } from "../../editor/editor-window.ts";
import { copyNode } from "../../kinds/copy-node.ts";
import { noteNewShape } from "../../kinds/mesh/new-shapes.ts";
import { loadImportedSceneFile } from "../../loader/import.ts";
import { digestText } from "../../tools/digest.ts";
import {
	isAbstractMesh,
	isAnyTransformNode,
	isCollisionInstancedMesh,
	isCollisionMesh,
	isInstancedMesh,
	isMesh,
	isNode,
} from "../../tools/guards/nodes.ts";
import { listInnerTargets, NodeDependencies } from "../../tools/node/dependencies.ts";
import { isNodeVisibleInGraph } from "../../tools/node/metadata.ts";
import { carry } from "../../tools/node/parent-space.ts";
import { readWithoutPreview } from "../../tools/scene/animation-preview.ts";
import { byAge, listOwn } from "../../tools/scene/contents.ts";
import { renewHeldMeshes } from "../load/renew-meshes.ts";

/** On the root of a model that follows its file: the file's path in the project. */
export const sourceAssetMetadataKey = "editorSourceAsset";

/**
 * On all other nodes of such a model, with a number; `true` in older scenes. Children without it were added by the user, and are
 * kept when the model is read again.
 */
const partKey = "editorSourceAssetPart";

/**
 * Beside it: the name, place and look that the file gave to a part. What still equals that follows the next version of the file, and
 * everything else is the user's.
 */
const noteKey = "editorSourceAssetNote";

/** On the root: the paths of all parts that the file had, by their numbers. */
const pathsKey = "editorSourceAssetPaths";

type Root = TransformNode & { metadata: PlainRecord | null };

type Marked = Pick<Node, "metadata">;

const getNumber = ({ metadata }: Marked): number => metadata?.[partKey];
const getNote = ({ metadata }: Marked): PlainRecord | undefined => metadata?.[noteKey];
const getPaths = ({ metadata }: Marked): string[] | undefined => metadata?.[pathsKey];
const getFileName = (node: Node): string => getNote(node)?.name ?? node.name;

/** Numbers and ids change with each load, and textures can be large. */
const describeLook = (material: Material | null): number =>
	digestText(
		JSON.stringify(material, (key, value) =>
			/^(id|uniqueId|maxSimultaneousLights|imageProcessing.*|metadata)$/.test(key)
				? undefined
				: value instanceof BaseTexture
					? [value.name, value.level, (value as Texture).uScale, (value as Texture).vScale]
					: value,
		) ?? "",
	);

const readTransform = ({ position, rotation, rotationQuaternion, scaling }: Placed) => ({
	position: position.asArray(),
	rotation: (rotationQuaternion ?? rotation.toQuaternion()).asArray(),
	scaling: scaling.asArray(),
});

const describePart = (node: Node): PlainRecord => ({
	name: node.name,
	...(isPlaced(node) && readTransform(node)),
	...(isMesh(node) && { look: describeLook(node.material) }),
});

/** Parts can share a name, and then also a path. */
function listPaths(root: Node, parts: readonly Node[]): string[] {
	const counts = new Map<string, number>();
	const pathOf = (node: Node): string => (node.parent === root || !node.parent ? node.name : `${pathOf(node.parent)}/${node.name}`);
	return parts.map((part) => {
		const path = pathOf(part);
		const count = (counts.get(path) ?? 0) + 1;
		counts.set(path, count);
		return `${path}:${count}`;
	});
}

/** What animations can move in these nodes. */
const listTargets = (nodes: readonly Node[]): ReadonlySet<unknown> => new NodeDependencies(new Set(nodes), nodes.filter(isMesh)).targets;

/** From now on the model follows its file. */
export function linkToSourceAsset(root: Node, relativePath: string): void {
	const parts = root.getDescendants();
	const targets = listTargets(parts);
	const groups = listOwn(root.getScene(), "animationGroups").filter((group) =>
		group.targetedAnimations.some(({ target }) => targets.has(target)),
	);
	const note = { [noteKey]: describePart(root), [pathsKey]: listPaths(root, parts) };
	root.metadata = { ...root.metadata, [sourceAssetMetadataKey]: relativePath, ...note };
	for (const [index, node] of parts.entries()) {
		node.metadata = { ...node.metadata, [partKey]: index + 1, [noteKey]: describePart(node) };
	}
	for (const [index, group] of groups.entries()) {
		group.metadata = { ...group.metadata, [partKey]: index + 1, [noteKey]: { name: group.name } };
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

/**
 * The model whose meshes a pasted copy shows. Null if the copy has own ones, or parts that were taken out of the other model.
 */
function findOriginal(copy: Root, roots: readonly Root[]): Root | null {
	const parts = [copy, ...listParts(copy)];
	const sources = parts.filter(isInstancedMesh).map(({ sourceMesh }) => sourceMesh);
	const original = roots.find((root) => root !== copy && sources.every((source) => source === root || source.isDescendantOf(root)));
	return sources.length > 0 && !parts.some(isMesh) && original ? original : null;
}

async function replaceMeshes(editor: EditorWindow, relativePath: string, absolutePath: string): Promise<number> {
	const { scene } = editor.layout.preview;
	const isFollowing = (node: Node) => node.metadata?.[sourceAssetMetadataKey] === relativePath;
	// Copies come before the older models that they show: they would go with the meshes of those.
	const roots = (scene ? listPlaced(scene).filter(isFollowing) : []).sort(byAge).reverse() as Root[];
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
					replaceHierarchy(editor, copy, copyNode(editor, first, 1)[0] as Root);
				}
				replaceHierarchy(editor, root, first as Root); // models have no light for a root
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

/** It stays where the user has placed it. Programs differ in the units of their files, which some give to the root as its scale. */
function placeRoot(root: Root, previous: Root): void {
	const { [noteKey]: note, [pathsKey]: paths } = root.metadata!; // it was just linked
	const former = getNote(previous)?.scaling;
	const { x, y, z } = root.scaling;
	takePlace(root, previous);
	root.metadata = { ...root.metadata, [noteKey]: note, [pathsKey]: paths };
	if (former) {
		const { scaling } = root;
		scaling.set((scaling.x * x) / former[0], (scaling.y * y) / former[1], (scaling.z * z) / former[2]);
	}
}

/** Pairs the parts of two models by these keys, one after the other, then by their names, and those that share a key in their order. */
export function pairParts<T extends Node>(
	previous: readonly T[],
	present: readonly T[],
	keys: readonly ((part: T) => string | undefined)[],
): Map<T, T> {
	const pairs = new Map<T, T>();
	for (const keyOf of [...keys, getFileName]) {
		const paired = new Set(pairs.values());
		const waiting = new Map<unknown, T[]>();
		for (const node of present.filter((node) => !paired.has(node))) {
			waiting.set(keyOf(node), [...(waiting.get(keyOf(node)) ?? []), node]);
		}
		for (const node of previous.filter((node) => !pairs.has(node))) {
			const successor = keyOf(node) !== undefined && waiting.get(keyOf(node))?.shift();
			if (successor) {
				pairs.set(node, successor);
			}
		}
	}
	return pairs;
}

const isPlaced = (node: Node): node is Placed => isAbstractMesh(node) || isAnyTransformNode(node);

/** Computed values differ a little, and the same rotation has two quaternions. */
const isAlike = (a: unknown, b: unknown): boolean =>
	Array.isArray(a) && Array.isArray(b)
		? [1, a.length === 4 ? -1 : 1].some((sign) => a.every((value, index) => Math.abs(value - sign * b[index]) < 1e-4))
		: a === b;

/** No model says these of its meshes. */
const ownValues = ["isVisible", "isPickable", "checkCollisions", "receiveShadows", "visibility", "layerMask"] as const;

/** What the user has made of a part stays, and all else comes from the file. */
function keepSettings(node: Node, previous: Node): void {
	const scripts = previous.metadata?.scripts ?? node.metadata?.scripts;
	node.metadata = { ...previous.metadata, ...node.metadata, ...(scripts && { scripts }) };
	node.setEnabled(previous.isEnabled(false));
	const note = getNote(previous);
	const present = describePart(previous);
	const isEdited = (key: string) => note !== undefined && !isAlike(note[key], present[key]);
	node.name = isEdited("name") ? previous.name : node.name;
	if (isPlaced(node) && isPlaced(previous)) {
		for (const key of ["position", "scaling"] as const) {
			node[key].copyFrom(isEdited(key) ? previous[key] : node[key]);
		}
		if (isEdited("rotation")) {
			node.rotation.copyFrom(previous.rotation);
			node.rotationQuaternion = previous.rotationQuaternion?.clone() ?? null;
		} else if (node.rotationQuaternion && !previous.rotationQuaternion) {
			// By its Euler angles: tracks that rotate it would have no effect otherwise.
			node.rotation.copyFrom(node.rotationQuaternion.toEulerAngles());
			node.rotationQuaternion = null;
		}
	}
	if (isMesh(node) && isMesh(previous)) {
		Object.assign(node, Object.fromEntries(ownValues.map((name) => [name, previous[name]])));
		node.material = isEdited("look") ? previous.material : node.material;
		for (const { distanceOrScreenCoverage, mesh } of previous.getLODLevels().slice()) {
			previous.removeLODLevel(mesh);
			node.addLODLevel(distanceOrScreenCoverage, mesh);
			if (mesh) {
				mesh.material = node.material;
			}
		}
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
		} else if (isCollisionMesh(node) || isCollisionInstancedMesh(node)) {
			node.dispose(); // an unseen wall otherwise
		} else if (isNodeVisibleInGraph(node)) {
			carry(node, otherwise);
		}
	}
}

/** Parts that the user has deleted, or taken out of the model, stay away. Returns their names. */
function leaveOut(root: Root, missing: ReadonlySet<string>): string[] {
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
	oldRoot: Root,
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
function replaceHierarchy(editor: EditorWindow, oldRoot: Root, newRoot: Root): void {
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
		for (const { metadata } of others) {
			delete metadata?.[partKey]; // the new parts have other numbers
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
