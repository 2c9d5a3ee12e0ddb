import {
	type AbstractMesh,
	BaseTexture,
	type Material,
	type Node,
	type PlainRecord,
	type Scene,
	type Texture,
	type TransformNode,
} from "korvale";
import { digestText } from "../../tools/digest.ts";
import { isAbstractMesh, isAnyTransformNode, isMesh } from "../../tools/guards/nodes.ts";
import { NodeDependencies } from "../../tools/node/dependencies.ts";
import { listOwn } from "../../tools/scene/contents.ts";

// What a model that follows its file knows of that file, in the metadata of its nodes: so its next version finds each part again.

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

export type Placed = TransformNode | AbstractMesh;

export const isPlaced = (node: Node): node is Placed => isAbstractMesh(node) || isAnyTransformNode(node);

type Marked = Pick<Node, "metadata">;

export const getNumber = ({ metadata }: Marked): number => metadata?.[partKey];
export const getNote = ({ metadata }: Marked): PlainRecord | undefined => metadata?.[noteKey];
export const getPaths = ({ metadata }: Marked): string[] | undefined => metadata?.[pathsKey];

/** All of `metadata`, but what `noted` says of its file. */
export const withNotesOf = (noted: Marked, metadata: PlainRecord | null): PlainRecord => ({
	...metadata,
	[noteKey]: getNote(noted),
	[pathsKey]: getPaths(noted),
});

/** It is no part of a file any more, but the user's own. */
export function countAsAdded({ metadata }: Marked): void {
	delete metadata?.[partKey];
}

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

export const describePart = (node: Node): PlainRecord => ({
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
export const listTargets = (nodes: readonly Node[]): ReadonlySet<unknown> =>
	new NodeDependencies(new Set(nodes), nodes.filter(isMesh)).targets;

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
export function listParts(root: Node): Node[] {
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
export const listPlaced = (scene: Scene) => [...listOwn(scene, "meshes"), ...listOwn(scene, "transformNodes")];

/** Paths in the project of the models that the scene follows. */
export const listFollowedModels = (scene: Scene): Set<string> =>
	new Set(
		listPlaced(scene)
			.map(({ metadata }) => metadata?.[sourceAssetMetadataKey])
			.filter(Boolean),
	);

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
