import type { Node, Quaternion, Vector3 } from "korvale";
import { isArcRotateCamera, isMesh, isNode } from "../../tools/guards/nodes.ts";
import { getWorldScale, inParentSpace, writeInSpaceOf } from "../../tools/node/parent-space.ts";
import { listOwn } from "../../tools/scene/contents.ts";
import { rotateByEulerAngles } from "../timeline/animated-value.ts";
import { runEdit } from "./edit.ts";
import { Orbit } from "./orbit.ts";

const vectors = ["position", "rotation", "scaling", "direction"] as const;

/** Kinds of nodes differ in which of these they have. */
export type Transform = { [K in (typeof vectors)[number]]?: Vector3 } & { rotationQuaternion?: Quaternion | null };

/** Whether one is more than ten times as large as the other. */
export const isOtherOrder = (a: number, b: number): boolean => Math.max(a, b) > 10 * Math.min(a, b);

const hasShape = (node: Node): boolean => isMesh(node) && node.geometry !== null;

/** Its values as they are now: a running game's own objects are gone with it. */
export function copyTransform(node: Node): Transform {
	const source = node as Node & Transform;
	const { rotationQuaternion } = source;
	const values = vectors.flatMap((name) => (source[name] ? [[name, source[name].clone()]] : []));
	return { ...Object.fromEntries(values), ...(rotationQuaternion && { rotationQuaternion: rotationQuaternion.clone() }) };
}

/**
 * Copies the transform of one node to another, as far as both kinds have its members. Models measure in metres, below a node that
 * makes them a hundred times as large: in the place of a box, a model keeps its size, and stands where the box is seen.
 */
export function pasteTransform(copied: Node | Transform, targetNode: Node): void {
	const source = copied as Transform;
	const sourceNode = isNode(copied) ? copied : null;
	const target = targetNode as Node & Transform;
	const asPosition = inParentSpace(target, "position");
	let putBack = () => {};
	const copy = (...names: (typeof vectors)[number][]) => {
		for (const name of names) {
			if (source[name]) {
				target[name]?.copyFrom(source[name]);
			}
		}
	};
	const place = () => {
		copy("position");
		if (isArcRotateCamera(target)) {
			return; // it goes on looking at its target
		}
		copy("rotation", "direction");
		// A node with a quaternion ignores its Euler angles.
		const rotation = source.rotationQuaternion ?? (target.rotationQuaternion && source.rotation?.toQuaternion());
		if (rotation && target.rotationQuaternion !== undefined) {
			target.rotationQuaternion = rotation.clone();
			for (const path of listAnimatedPaths(target)) {
				rotateByEulerAngles(target, path);
			}
		}
	};
	const paste = () => {
		putBack = rememberTransform(target);
		const [from, to] = [source.scaling?.length(), target.scaling?.length()];
		const keepsSize = from && to && isOtherOrder(from, to) && !(sourceNode && hasShape(sourceNode) && hasShape(target));
		if (sourceNode && isOtherOrder(getWorldScale(sourceNode.parent), getWorldScale(target.parent)) && !sourceNode.isDescendantOf(target)) {
			writeInSpaceOf(sourceNode.parent, target, place);
		} else {
			place();
		}
		if (!keepsSize) {
			copy("scaling");
		}
	};

	runEdit({
		objects: [target],
		redo: () => {
			if (!sourceNode?.isDisposed() && !target.isDisposed()) {
				asPosition(paste);
			}
		},
		undo: () => {
			if (!target.isDisposed()) {
				asPosition(() => putBack());
			}
		},
	});
}

/** Whether it is animated, by its own tracks or by an animation group. */
function listAnimatedPaths(node: Node): string[] {
	const moving = listOwn(node.getScene(), "animationGroups").flatMap(({ targetedAnimations }) => targetedAnimations);
	const ofGroups = moving.filter(({ target }) => target === node).map(({ animation }) => animation);
	return [...node.animations, ...ofGroups].map(({ targetProperty }) => targetProperty);
}

/** Answers how to put the node back to where it is now. */
export function rememberTransform(node: Node): () => void {
	const target = node as Node & Transform;
	const before = vectors.map((name) => [name, target[name]?.clone()] as const);
	const quaternion = target.rotationQuaternion?.clone() ?? null;
	const orbit = isArcRotateCamera(target) ? new Orbit(target) : null;
	return () => {
		for (const [name, value] of before) {
			if (value) {
				target[name]?.copyFrom(value);
			}
		}
		if (target.rotationQuaternion !== undefined) {
			target.rotationQuaternion = quaternion?.clone() ?? null;
		}
		orbit?.apply();
	};
}
