/*
 * Makes random but repeatable edits to a scene through the editor's own edit functions.
 * `createRandom` turns a seed into a stream of numbers, from which `editAtRandom` and
 * `editAnythingAtRandom` draw two objects, an edit from a table and a flag. They select the
 * objects before they run the edit, because some edits work on the selection and not on the object
 * they get. The lists of objects come from the caller and are snapshots: an edit that adds or
 * removes something doesn't change them.
 */
import type { Node, Vector3 } from "korvale";
import type { EditorWindow } from "../../src/editor/editor-window.ts";
import { addKeys, addTrack, KeysMove, removeKey, removeTrack } from "../../src/editor/edits/animation-tracks.ts";
import { applyMaterialToObject } from "../../src/editor/edits/apply-material.ts";
import { attachBody, createAggregate } from "../../src/editor/edits/body.ts";
import { setCastsShadows } from "../../src/editor/edits/cast-shadows.ts";
import { cloneObjects, createInstance } from "../../src/editor/edits/clone.tsx";
import { createObjects } from "../../src/editor/edits/create-objects.ts";
import { addLevels, removeAllLevels } from "../../src/editor/edits/levels-of-detail.ts";
import { generatorTypes, LightShadows } from "../../src/editor/edits/light-shadows.ts";
import { pasteCopies, pasteCutNodes } from "../../src/editor/edits/paste.ts";
import { pasteTransform } from "../../src/editor/edits/paste-transform.ts";
import { removeNodes } from "../../src/editor/edits/remove.ts";
import { renameObject } from "../../src/editor/edits/rename.ts";
import { setNewParentForGraphSelectedNodes } from "../../src/editor/edits/reparent.ts";
import { setClustered } from "../../src/editor/edits/set-clustered.ts";
import type { GraphObject } from "../../src/editor/graph-object.ts";
import { getKind, kinds } from "../../src/kinds/index.ts";
import { isAbstractMesh, isLight, isMesh, isNode } from "../../src/tools/guards/nodes.ts";
import { readWithoutPreview } from "../../src/tools/scene/animation-preview.ts";
import { listOwn } from "../../src/tools/scene/contents.ts";
import { registerSimpleUndoRedo, registerUndoRedo } from "../../src/tools/undoredo.ts";
import type { SelectingEditor } from "./selecting-editor.ts";

// What a user does in the scene tree, for tests that do it at random.

export function getSceneNodes({ layout: { preview } }: EditorWindow): Node[] {
	// Lights in the clustered container are collected from there, in addition to those of the
	// scene.
	const { scene, clusteredLightContainer } = preview;
	return [...scene!.meshes, ...scene!.transformNodes, ...scene!.lights, ...scene!.cameras, ...clusteredLightContainer!.lights];
}

/** The same numbers each time for a seed. */
export function createRandom(seed: number) {
	let state = seed;
	const next = () => {
		// A linear congruential generator: the state stays below 2^31, so the quotient is below 1
		// and `pick` never reaches past the end of a list. Seed 1 gives the state 1103527590 and
		// thus about 0.514. An empty list makes `pick` return undefined, in spite of its type.
		state = (state * 1103515245 + 12345) % 2147483648;
		return state / 2147483648;
	};
	return { chance: (share = 0.5) => next() < share, pick: <T>(list: readonly T[]): T => list[Math.floor(next() * list.length)]! };
}

export type Random = ReturnType<typeof createRandom>;

/**
 * The flag means something else in each edit, as its parameter name there tells. Edits that don't
 * fit the node do nothing, and `editAtRandom` ignores what they return, so a run may contain steps
 * without effect.
 */
const edits = {
	rename: (_, node) => renameObject(node, `${node.name}!`),
	move: (_, node) =>
		"position" in node &&
		registerSimpleUndoRedo({
			executeRedo: true,
			object: node,
			property: "position.x",
			// Something may just be moving it.
			oldValue: readWithoutPreview(() => (node.position as Vector3).x),
			newValue: 7,
		}),
	// Moves the selected nodes, not the one passed in. Without a target they go to the scene
	// itself.
	reparent: ({ editor, scene }, _, other, keepPlace) => setNewParentForGraphSelectedNodes(editor, other ?? scene, keepPlace),
	hold: ({ editor }) => setNewParentForGraphSelectedNodes(editor, editor.layout.preview.clusteredLightContainer!, false),
	cutAndPaste: ({ editor }, node, other, keepPlace) => pasteCutNodes(editor, [node], other, keepPlace),
	copyAndPaste: ({ editor }, node, other, keepPlace) => pasteCopies(editor, [node], other, keepPlace),
	pasteTransform: (_, node, other) => other && pasteTransform(other, node),
	clone: ({ editor }, node, _, share) =>
		cloneObjects(editor, [node], { shareSkeleton: share, shareGeometry: share, cloneMaterial: !share }),
	instance: ({ editor }, node) => isMesh(node) && createInstance(editor, node),
	addTrack: (_, node, __, isRotation) => {
		const path = isRotation ? "rotation" : "position";
		return path in node && addTrack(node, path);
	},
	removeTrack: (_, node) => node.animations[0] && removeTrack(node, node.animations[0]),
	addKeys: (_, node, __, isLate) => addKeys(node, node.animations, isLate ? 90 : 30),
	removeKey: (_, node, __, isLast) => {
		const track = node.animations.at(-1);
		const key = track?.getKeys().at(isLast ? -1 : 0);
		return track && key && removeKey(node, track, key);
	},
	moveKeys: (_, node, __, isLater) => {
		// Leaves the first key of each track where it is. The others either move by 10 frames, or
		// all go to frame 30, where keys of one track meet.
		const move = new KeysMove(
			node,
			node.animations.flatMap((track) => track.getKeys().slice(1)),
		);
		move.move((frame) => (isLater ? frame + 10 : 30));
		move.finish();
	},
	// Removes the selection, but only while more than 12 nodes are left, so that a long run
	// doesn't empty the scene.
	remove: ({ editor }) => getSceneNodes(editor).length > 12 && removeNodes(editor),
} satisfies Record<string, (window: SelectingEditor, node: Node, other: Node | null, flag: boolean) => unknown>;

/** Does one of the edits to some of the nodes. Answers what it was. */
export function editAtRandom(window: SelectingEditor, nodes: Node[], random: Random): string {
	// Both are drawn on their own and may be the same node. The order of the draws is part of what
	// a seed means: another draw in between changes all the edits after it.
	const [node, second] = [random.pick(nodes), random.pick(nodes)];
	const target = random.chance() ? random.pick(nodes) : null;
	window.select(node, second);
	const name = random.pick(Object.keys(edits) as (keyof typeof edits)[]);
	edits[name](window, node, target, random.chance());
	// Put together after the edit, so a renamed node appears with its new name.
	return `${name} ${node.name}, ${second.name} → ${target?.name}`;
}

/** All that has a row in the scene tree, and can be removed: sprites, particle systems, menus and skeletons, too. */
export function getSceneObjects(editor: EditorWindow): GraphObject[] {
	const others = kinds.flatMap(({ icon, isOnly, isEquipment, list }) =>
		icon && !isOnly && !isEquipment ? ((list?.(editor.layout.preview.scene!) ?? []) as GraphObject[]) : [],
	);
	// The set drops objects that are in both lists. What they hold is added afterwards, one level
	// deep and without such a check.
	const listed = [...new Set([...getSceneNodes(editor), ...others])];
	return [...listed, ...listed.flatMap((object) => (getKind(object)?.getHeld?.(object) ?? []) as GraphObject[])];
}

/**
 * Unlike in `edits`, `other` is an object of any kind and never null, so the edits check for
 * themselves whether it can be a parent. `random` is for those with a further choice to make.
 */
type ObjectEdit = (window: SelectingEditor, object: GraphObject, other: GraphObject, flag: boolean, random: Random) => unknown;

const objectEdits: Record<string, ObjectEdit> = {
	renameAny: (_, object) => renameObject(object as { name: string }, `${(object as { name: string }).name}!`),
	removeAny: ({ editor }) => removeNodes(editor),
	cloneAny: ({ editor }, object, _, share) =>
		cloneObjects(editor, [object], { shareSkeleton: share, shareGeometry: share, cloneMaterial: !share }),
	copyAndPasteAny: ({ editor }, object, other, keepPlace) => pasteCopies(editor, [object], isNode(other) ? other : null, keepPlace),
	add: ({ editor }, _, other, __, random) => {
		const parent = isNode(other) ? other : undefined;
		// A command without `offeredBelow` is offered everywhere. The others decide by the parent,
		// which is undefined when `other` is no node.
		const commands = kinds.flatMap(({ add }) => add ?? []).filter(({ offeredBelow }) => offeredBelow?.(parent) ?? true);
		const command = random.pick(commands);
		createObjects(editor, () => [command.make(editor, parent) as GraphObject]);
	},
	applyMaterial: ({ editor, scene }, object, _, __, random) =>
		listOwn(scene, "materials").length > 0 && applyMaterialToObject(editor, object, random.pick(listOwn(scene, "materials"))),
	cluster: ({ editor }, object, _, isClustered) => isLight(object) && setClustered(editor, object, isClustered),
	castShadows: (_, object, __, isCaster) => isAbstractMesh(object) && setCastsShadows(object, isCaster),
	lightShadows: (_, object, __, ___, random) => {
		if (isLight(object)) {
			const shadows = new LightShadows(object);
			const { show, store } = generatorTypes(shadows);
			const oldValue = shadows.generator;
			// The type in use is left out so that something changes: from "classic" it goes to
			// "none" or "cascaded".
			const type = random.pick(["none", "classic", "cascaded"].filter((type) => type !== show(oldValue)));
			registerSimpleUndoRedo({ object: shadows, property: "generator", oldValue, newValue: store(type), executeRedo: true });
		}
	},
	body: (_, object) => {
		if (isAbstractMesh(object)) {
			const before = object.physicsAggregate;
			// Switches between a body and none. Undo and redo write back the same two values, so
			// redo reuses the aggregate made here and creates no second one, and `attachBody`
			// follows each write.
			const after = before ? null : createAggregate(object);
			const write = (value: typeof before) => () => {
				object.physicsAggregate = value;
				attachBody(object);
			};
			registerUndoRedo({ objects: [object], executeRedo: true, undo: write(before), redo: write(after) });
		}
	},
	addLevels: ({ editor }, object) => isMesh(object) && addLevels(editor, object),
	removeLevels: (_, object) => isMesh(object) && removeAllLevels(object),
};

/** Like `editAtRandom`, for objects of all kinds. */
export function editAnythingAtRandom(window: SelectingEditor, objects: GraphObject[], random: Random): string {
	// Four in ten are node edits, for which `objects` must contain at least one node.
	if (random.chance(0.4)) {
		return editAtRandom(window, objects.filter(isNode), random);
	}
	const [object, other] = [random.pick(objects), random.pick(objects)];
	window.select(object, other);
	const name = random.pick(Object.keys(objectEdits));
	objectEdits[name]!(window, object, other, random.chance(), random);
	const describe = (object: GraphObject) => `${getKind(object)?.classNames[0]} "${(object as { name?: string }).name}"`;
	return `${name} ${describe(object)}, ${describe(other)}`;
}
