/*
 * Takes the selected objects out of the scene as one undo entry and can put them back. Everything
 * that depends on a complete scene is gathered first: the nodes, their places in shadow lists, the
 * skeletons and the linked animations. The redo and undo functions share these records, so they
 * handle the same objects however often they alternate. Undo first adds everything again and then
 * sorts the scene's lists into the order that the last redo remembered.
 */
import type { AbstractMesh, Light, Node, Scene, Skeleton } from "korvale";
import {
	isAbstractMesh,
	isAnyTransformNode,
	isCamera,
	isCollisionMesh,
	isInstancedMesh,
	isLight,
	isMesh,
	isNode,
	isSkeleton,
} from "../../../tools/guards/nodes.ts";
import { isClusteredLight } from "../../../tools/light/cluster.ts";
import { updateAllLights } from "../../../tools/light/shadows.ts";
import { getCollisionMeshFor } from "../../../tools/mesh/collision.ts";
import { getLinkedAnimationGroupsFor } from "../../../tools/scene/animations.ts";
import { registerUndoRedo } from "../../../tools/undoredo.ts";
import type { Editor } from "../../main.tsx";
import { rememberOrder } from "./list-order.ts";

/** What is needed to take one node out of the scene and to put the very same object back. */
interface RemovedNode {
	node: Node;
	/**
	 * Noted before the removal, so that undo knows to return the light to the container as well as
	 * to the scene.
	 */
	isClusteredLight: boolean;
	/** The shadow lists that hold the node, with its place in each. */
	shadowLists: { list: AbstractMesh[]; index: number }[];
}

/**
 * Removes the objects selected in the scene tree, with all that hangs on them. Nothing is disposed: the undo entry
 * keeps the objects and puts the same ones back where they were.
 */
export function removeNodes(editor: Editor): void {
	const { graph, preview, inspector } = editor.layout;
	const scene = preview.scene;
	if (!scene) {
		return;
	}
	const selected = graph.getSelectedNodes().map((row) => row.nodeData);
	const nodes = collectNodes(selected.filter(isNode));
	// All nodes are described before the first one is removed, so the indexes refer to the full
	// shadow lists.
	const removed = nodes.map((node) => describeNode(editor, scene, node));
	const skeletons = collectSkeletons(scene, nodes, selected.filter(isSkeleton));
	const animations = getLinkedAnimationGroupsFor(nodes, scene);
	// Without nodes or skeletons there is nothing to take out, and no empty entry gets into the
	// undo history.
	if (nodes.length === 0 && skeletons.length === 0) {
		return;
	}

	let restoreOrder = () => {};
	registerUndoRedo({
		executeRedo: true,
		redo: () => {
			// Must come before the first removal, since the order is read from the lists as they
			// are now. It is taken anew on every redo.
			restoreOrder = rememberSceneOrder(scene);
			leaveActiveCamera(editor, scene, nodes);
			for (const record of removed) {
				removeNode(editor, scene, record);
			}
			for (const skeleton of skeletons) {
				scene.removeSkeleton(skeleton);
			}
			for (const [animationGroup, targetedAnimations] of animations) {
				for (const { animation } of targetedAnimations) {
					animationGroup.removeTargetedAnimation(animation);
				}
				// A group that still animates other objects stays in the scene. If two of its
				// three animations are linked to removed nodes, one is left and the group remains;
				// if all three are, it goes.
				if (animationGroup.targetedAnimations.length === 0) {
					scene.removeAnimationGroup(animationGroup);
				}
			}
		},
		undo: () => {
			for (const record of removed) {
				restoreNode(editor, scene, record);
			}
			for (const skeleton of skeletons) {
				scene.addSkeleton(skeleton);
			}
			for (const [animationGroup, targetedAnimations] of animations) {
				for (const { animation, target } of targetedAnimations) {
					animationGroup.addTargetedAnimation(animation, target);
				}
				// Groups that kept some animations never left the scene, and must not be added a
				// second time.
				if (!scene.animationGroups.includes(animationGroup)) {
					scene.addAnimationGroup(animationGroup);
				}
			}
			// Has to be last, because it sorts what the lists contain at this moment. If b was
			// taken out of [a, b, c] and came back as [a, c, b], the remembered places 0, 2, 1
			// sort it to [a, b, c] again.
			restoreOrder();
		},
		action: () => {
			void graph.refresh();
			preview.gizmo.setAttachedObject(null);
			inspector.setEditedObject(scene);
			updateAllLights(scene);
		},
	});
	// Stands outside the entry, so undo and redo don't repeat it.
	preview.selectionOutlineLayer?.clearSelection();
}

/** The given nodes with all descendants, their instances and their collision meshes, each once. */
function collectNodes(roots: Node[]): Node[] {
	const nodes = new Set<Node>();
	const add = (node: Node) => {
		// A selected child of a selected parent is reached twice, and so is an instance below its
		// own source mesh.
		if (nodes.has(node)) {
			return;
		}
		nodes.add(node);
		if (isMesh(node)) {
			// Instances draw the geometry of their source mesh, so they can't stay behind without
			// it.
			node.instances.forEach(add);
		}
		if (isAbstractMesh(node)) {
			const collider = getCollisionMeshFor(node);
			if (collider) {
				// The collision mesh goes in directly, without a search for a collision mesh of
				// its own. Its instances take the usual way through add.
				nodes.add(collider);
				collider.instances.forEach(add);
			}
		}
	};
	for (const root of roots) {
		add(root);
		root.getDescendants(false, (node) => isNode(node) || isCollisionMesh(node)).forEach(add);
	}
	return [...nodes];
}

function describeNode(editor: Editor, scene: Scene, node: Node): RemovedNode {
	// Lights of the cluster are kept by its container, and their shadow lists must be searched
	// too.
	const lights: Light[] = [...scene.lights, ...(editor.layout.preview.clusteredLightContainer?.lights ?? [])];
	const shadowLists = lights.flatMap((light) => {
		const list = light.getShadowGenerator()?.getShadowMap()?.renderList;
		// A light without shadow generator, shadow map or list gives -1, just like a list that
		// doesn't contain the node, and leaves no record.
		const index = list?.indexOf(node as AbstractMesh) ?? -1;
		return list && index !== -1 ? [{ list, index }] : [];
	});
	return { node, isClusteredLight: isLight(node) && isClusteredLight(node, editor), shadowLists };
}

/** Skeletons that no mesh outside the removed ones uses, then those that were selected themselves. */
function collectSkeletons(scene: Scene, nodes: Node[], selected: Skeleton[]): Skeleton[] {
	const removed = new Set(nodes);
	// If two meshes share a skeleton and one of them is removed, the skeleton stays for the other.
	// If both are removed, it goes with them.
	const used = new Set(scene.meshes.filter((mesh) => !removed.has(mesh)).map((mesh) => mesh.skeleton));
	const own = nodes.flatMap((node) => (isAbstractMesh(node) && node.skeleton && !used.has(node.skeleton) ? [node.skeleton] : []));
	// A skeleton selected by itself is removed even if a remaining mesh uses it. The set drops
	// repeats, such as one skeleton shared by two removed meshes.
	return [...new Set([...own, ...selected])];
}

function rememberSceneOrder(scene: Scene): () => void {
	const lists: unknown[][] = [
		scene.rootNodes,
		scene.meshes,
		scene.transformNodes,
		scene.lights,
		scene.cameras,
		scene.skeletons,
		scene.animationGroups,
	];
	const restores = lists.map((list) => rememberOrder(list));
	return () => {
		for (const restore of restores) {
			restore();
		}
	};
}

/** The viewport must not go on looking through a camera that is no longer there. */
function leaveActiveCamera(editor: Editor, scene: Scene, nodes: Node[]) {
	const { preview } = editor.layout;
	// Without a camera of the preview to switch to, the active camera is left as it is.
	if (scene.activeCamera && nodes.includes(scene.activeCamera) && preview.camera) {
		preview.switchToCamera(preview.camera);
	}
}

function removeNode(editor: Editor, scene: Scene, { node, isClusteredLight, shadowLists }: RemovedNode) {
	const { preview } = editor.layout;
	if (isAbstractMesh(node) || isCollisionMesh(node)) {
		if (isInstancedMesh(node)) {
			node.sourceMesh.removeInstance(node);
		}
		scene.removeMesh(node);
		for (const { list } of shadowLists) {
			// The recorded index may be outdated here, so the place is looked up again: in [a, b,
			// c], b was recorded at 1, but is at 0 once a has been removed.
			const index = list.indexOf(node);
			if (index !== -1) {
				list.splice(index, 1);
			}
		}
	} else if (isAnyTransformNode(node)) {
		scene.removeTransformNode(node);
	} else if (isLight(node)) {
		if (isClusteredLight) {
			preview.clusteredLightContainer?.removeLight(node);
		}
		scene.removeLight(node);
	} else if (isCamera(node)) {
		scene.removeCamera(node);
		// Ends the preview of a camera that is being removed. Undo brings back the camera, but
		// doesn't reopen its preview.
		if (preview.previewCamera === node) {
			preview.setCameraPreviewActive(null);
		}
	}
}

function restoreNode(editor: Editor, scene: Scene, { node, isClusteredLight, shadowLists }: RemovedNode) {
	if (isAbstractMesh(node) || isCollisionMesh(node)) {
		if (isInstancedMesh(node)) {
			node.sourceMesh.addInstance(node);
		}
		scene.addMesh(node);
		for (const { list, index } of shadowLists) {
			// Keeps the node from being listed twice if it is already back in the list.
			if (!list.includes(node)) {
				list.splice(index, 0, node);
			}
		}
	} else if (isAnyTransformNode(node)) {
		scene.addTransformNode(node);
	} else if (isLight(node)) {
		// The reverse of the removal: the scene gets the light first, then the container.
		scene.addLight(node);
		if (isClusteredLight) {
			editor.layout.preview.clusteredLightContainer?.addLight(node);
		}
	} else if (isCamera(node)) {
		scene.addCamera(node);
	}
}
