import { type AbstractMesh, listNames, type MorphTargetManager, type Node, type PlainRecord, type Scene, type Skeleton } from "korvale";
import { hasMissingElements } from "../../kinds/files/missing-references.ts";
import { getKind, kinds } from "../../kinds/index.ts";
import { isAbstractMesh, isMesh, isNode, isSkeleton } from "../../tools/guards/nodes.ts";
import { listShown } from "../../tools/scene/contents.ts";
import type { EditorWindow } from "../editor-window.ts";
import type { GraphObject } from "../graph-object.ts";
import { getLinkedAnimationGroupsFor } from "./linked-animations.ts";
import { takeOutOf } from "./list-order.ts";
import { getSceneOf, takeOutNodes } from "./scene-order.ts";

/**
 * Removes objects from the scene with everything that depends on them. Nothing is disposed: the result puts the same objects back
 * where they were, whatever was added to the scene since. `taken` then lists all that went.
 */
export function takeOut(editor: EditorWindow, objects: readonly GraphObject[], taken: object[] = []): () => void {
	const nodes = collectNodes(objects.filter(isNode));
	const scene = getSceneOf(editor, nodes);
	const removed = new Set<unknown>(nodes);
	const skeletons = [...collectUsed(scene, nodes, ({ skeleton }) => skeleton), ...objects.filter(isSkeleton)];
	const shapes = collectUsed(scene, nodes, ({ morphTargetManager }) => morphTargetManager);
	const others = collectOthers(scene, removed, objects);

	taken.length = 0;
	for (const object of [...nodes, ...others, ...skeletons, ...shapes]) {
		taken.push(object);
	}

	leaveCameras(editor, removed);
	const putBack = [
		takeOutAnimations(scene, [...nodes, ...others, ...shapes.flatMap(listTargets)], new Set(skeletons), taken),
		takeOutNodes(editor, nodes),
		leaveSkeletons(scene, new Set(skeletons)),
		takeOutOf(listShown(scene, "skeletons"), new Set(skeletons)),
		...others.map((object) => takeOutOf(findHolder(scene, object), new Set([object]))),
	];
	return () => {
		for (const step of putBack.toReversed()) {
			step();
		}
	};
}

/** The viewport can't use a removed camera. */
function leaveCameras({ layout: { preview } }: EditorWindow, removed: ReadonlySet<unknown>) {
	if (preview.camera && removed.has(preview.scene?.activeCamera)) {
		preview.switchToCamera(preview.camera);
	}
	if (removed.has(preview.previewCamera)) {
		preview.setCameraPreviewActive(null);
	}
}

/** The nodes with all below them. Instances, levels of detail and collision meshes go with their mesh. */
function collectNodes(roots: readonly Node[]): Node[] {
	const nodes = new Set<Node>();
	const add = (node: Node) => {
		if (nodes.has(node)) {
			return;
		}
		nodes.add(node);
		for (const child of node.getChildren()) {
			add(child);
		}
		if ("instances" in node) {
			(node.instances as Node[]).forEach(add); // only meshes have instances
		}
		if (isMesh(node)) {
			for (const { mesh } of node.getLODLevels()) {
				if (mesh) {
					add(mesh);
				}
			}
		}
	};
	roots.forEach(add);
	return [...nodes];
}

/** Skeletons and the like that no remaining mesh uses. */
function collectUsed<T>(scene: Scene, nodes: readonly Node[], read: (mesh: AbstractMesh) => T | null): T[] {
	const own = new Set(nodes.flatMap((node) => (isAbstractMesh(node) && read(node)) || []));
	if (own.size > 0) {
		const removed = new Set<unknown>(nodes);
		for (const mesh of listShown(scene, "meshes") as AbstractMesh[]) {
			const used = read(mesh);
			if (used && !removed.has(mesh)) {
				own.delete(used);
			}
		}
	}
	return [...own];
}

const listTargets = (shapes: MorphTargetManager) => Array.from({ length: shapes.numTargets }, (_, index) => shapes.getTarget(index));

/** The remaining meshes look as they will when the scene is opened again: their skeleton is gone, too. */
function leaveSkeletons(scene: Scene, skeletons: ReadonlySet<unknown>): () => void {
	const bent = (listShown(scene, "meshes") as AbstractMesh[]).flatMap((mesh) =>
		mesh.skeleton && skeletons.has(mesh.skeleton) ? [{ mesh, skeleton: mesh.skeleton }] : [],
	);
	for (const { mesh } of bent) {
		mesh.skeleton = null;
	}
	return () => {
		for (const { mesh, skeleton } of bent) {
			mesh.skeleton = skeleton;
		}
	};
}

/**
 * Animation groups lose the animations of these objects, and are removed when none is left. Bones stay animated as long as
 * another mesh uses their skeleton.
 */
function takeOutAnimations(scene: Scene, objects: object[], skeletons: ReadonlySet<Skeleton>, taken: object[]): () => void {
	const linked = getLinkedAnimationGroupsFor(objects, scene);
	const used = new Set<object>(
		listShown(scene, "skeletons")
			.filter((skeleton) => !skeletons.has(skeleton))
			.flatMap(({ bones }) => bones),
	);
	const putBack = [...linked].map(([group, animations]) =>
		takeOutOf(group.targetedAnimations, new Set(animations.filter(({ target }) => !used.has(target)))),
	);
	const emptied = [...linked.keys()].filter((group) => group.targetedAnimations.length === 0 && !hasMissingElements(group));
	taken.push(...emptied);
	putBack.push(takeOutOf(listShown(scene, "animationGroups"), new Set(emptied)));
	return () => {
		for (const step of putBack) {
			step();
		}
	};
}

/** Objects that are neither nodes nor skeletons: selected themselves, below a removed node, or removed together with such an object. */
function collectOthers(scene: Scene, removed: ReadonlySet<unknown>, chosen: readonly GraphObject[]): object[] {
	const owned = kinds.flatMap(({ owner, list }) =>
		((owner && list?.(scene)) || []).filter((object) => removed.has((object as PlainRecord)[owner!.property])),
	);
	const others = [...owned, ...chosen.filter((object) => !isNode(object) && !isSkeleton(object))];
	const companions = [...removed, ...others].flatMap((object) => getKind(object)?.getCompanions?.(object as object, scene) ?? []);
	return [...new Set([...others, ...companions])];
}

function findHolder(scene: Scene, object: object): object[] {
	const lists: object[][] = listNames.map((name) => listShown(scene, name));
	return lists.find((list) => list.includes(object)) ?? getKind(object)?.getHolder?.(object) ?? [];
}
