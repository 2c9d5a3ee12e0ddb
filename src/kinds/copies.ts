import { type AnimationGroup, Bone, CastSameShadows, JoinClones, Node, type Scene, type Skeleton, type TransformNode } from "korvale";
import { findNearestGroup } from "korvale-editor-tools";
import { giveNewIds } from "../tools/new-ids.ts";
import { listOwn } from "../tools/scene/contents.ts";
import { getKind } from "./index.ts";
import { followObjects } from "./named-objects.ts";

/** What was copied together, each with its copy: nodes, and the bones, materials, morph targets and particle systems that came along. */
export type Copies = Map<Identified, Identified>;

interface Identified {
	id: string;
}

/** A clone's clone doesn't pile up suffixes. */
export const getCloneName = (name: string): string => `${name.replace(" (Clone)", "")} (Clone)`;

/** Whether a skeleton follows joints that are copied with everything below `roots`. */
export function hasCopiedJoints(skeleton: Skeleton | null, roots: ReadonlySet<unknown>): boolean {
	const isCopied = (node: Node | null): boolean => node !== null && (roots.has(node) || isCopied(node.parent));
	const joints = (skeleton?.bones ?? []).flatMap((bone) => bone.getTransformNode() ?? []).filter((joint) => joint._isInScene);
	return joints.length > 0 && joints.every(isCopied);
}

/** Relations between the sources also hold between their copies: animations move the copied objects, and scripts refer to them. */
export function tieCopies(copies: Copies): void {
	followOwnJoints(copies);
	JoinClones(copies);
	const scene = [...copies.keys()].find((source) => source instanceof Node)?.getScene();
	if (scene) {
		CastSameShadows(scene, copies);
	}
	const ids = new Map<unknown, string>([...copies].map(([source, copy]) => [source.id, copy.id]));
	const clones = new Map(cloneAnimationGroups(copies, scene));
	const groups = [...clones.keys()];
	for (const [source, copy] of copies) {
		// Scripts know animation groups by their names, which those of several figures may share.
		const findGroup = (name: unknown) => {
			const named = groups.filter((group) => group.name === name);
			return named.length > 1 ? findNearestGroup(source, named) : named[0];
		};
		const held = copy instanceof Node ? (getKind(copy)?.getHeld?.(copy) ?? []) : [];
		followObjects([copy, ...held], { get: (old) => ids.get(old) ?? clones.get(findGroup(old)!)?.name });
	}
}

/** The bones of a cloned skeleton still follow the joints of the source, so moving the clone's joints would do nothing. */
function followOwnJoints(copies: Copies) {
	for (const bone of copies.values()) {
		const joint = bone instanceof Bone && copies.get(bone.getTransformNode() as Node); // null is in no map
		if (joint) {
			bone.linkTransformNode(joint as TransformNode); // of the same kind as its source
		}
	}
}

/** Files of cinematics only know a group by its name, and would take the first one. */
function getFreeName(name: string, taken: ReadonlySet<string>): string {
	let free = name;
	for (let number = 2; taken.has(free); number++) {
		free = `${name} ${number}`;
	}
	return free;
}

/**
 * Clones the animation groups whose targets were all copied. Copies that share a skeleton with their sources already move with
 * the original groups.
 */
function cloneAnimationGroups(copies: Copies, scene: Scene | undefined): [AnimationGroup, AnimationGroup][] {
	const moved: ReadonlyMap<object, object> = copies;
	const groups = scene ? listOwn(scene, "animationGroups") : [];
	const areMoved = ({ targetedAnimations }: AnimationGroup) =>
		targetedAnimations.length > 0 && targetedAnimations.every(({ target }) => moved.has(target));
	const taken = new Set(groups.map(({ name }) => name));
	return groups.filter(areMoved).map((group) => {
		const name = getFreeName(getCloneName(group.name), taken);
		taken.add(name);
		const clone = giveNewIds(group.clone(name, (target) => moved.get(target)));
		clone.doNotSerialize = group.doNotSerialize;
		return [group, clone];
	});
}
