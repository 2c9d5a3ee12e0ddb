/*
 * Lists, plays, stops, creates and deletes the animation groups of a scene for an agent's tool
 * calls. Groups are looked up by name, and playback goes through the preview functions. Creating
 * one runs in a fixed order: the property's current value and the first key give the animation
 * type, the type decides how the keys are checked and converted, and only then is a group of the
 * same name replaced and the node touched. Every handler except the listing ends by updating the
 * inspector.
 */
import { Animation, AnimationGroup, Color3, type PlainRecord, Quaternion, type Scene, Vector2, Vector3 } from "korvale";
import { removeGroups } from "../../editor/layout/inspector/scene/animation-groups/edits.ts";
import { rotateByEulerAngles } from "../../editor/timeline/animated-value.ts";
import { previewAnimations, stopAnimations } from "../../tools/scene/animation-preview.ts";
import { findOwn, findShown, listShown } from "../../tools/scene/contents.ts";
import type { animationsTools } from "../descriptions/animations.ts";
import type { HandlersOf } from "../handler.ts";
import { checkCanDelete, refuseLinked, resolveEditableNode } from "../objects.ts";
import { coerceValueForExistingProperty, isListed, readPath, tellUnknown, toVector3 } from "../properties.ts";
import { changeWithoutPreview, showInInspector } from "../show.ts";

/**
 * Throws instead of returning nothing, so callers can use the result without a check.
 */
function findGroup(scene: Scene, name: unknown): AnimationGroup {
	const group = findShown(scene, "animationGroups", "name", name);
	if (!group) {
		throw new Error(`Animation group not found: ${name}`);
	}
	return group;
}

/** As when the user presses Delete. */
function removeGroup(scene: Scene, group: AnimationGroup) {
	// Both this check and refuseLinked come before removeGroups, so a refusal by either leaves the
	// group in the scene.
	checkCanDelete();
	removeGroups(scene, [refuseLinked(group)]);
}

/**
 * The keys are unknown so that whatever the agent sent can be looked up. A mode that isn't listed,
 * or none, falls back to cycling in create_animation.
 */
const loopModes = new Map<unknown, number>([
	["constant", Animation.ANIMATIONLOOPMODE_CONSTANT],
	["relative", Animation.ANIMATIONLOOPMODE_RELATIVE],
]);

/**
 * The first matching row wins, so the property's current value decides before the first key does.
 * For an undefined property, a key value of 2 gives a float and [1, 2, 3] a Vector3, while [1, 2]
 * matches no row and throws.
 */
function findType(current: unknown, firstValue: unknown): number {
	// Null and undefined pass, as `?? 0` turns them into a number; an object passes only if
	// isListed accepts it. Otherwise a numeric key aimed at a property that holds some other
	// object would be typed as a float.
	const isValue = isListed(current) || typeof (current ?? 0) !== "object";
	const types: [boolean, number][] = [
		[current instanceof Vector2, Animation.ANIMATIONTYPE_VECTOR2],
		[current instanceof Vector3, Animation.ANIMATIONTYPE_VECTOR3],
		[current instanceof Color3, Animation.ANIMATIONTYPE_COLOR3],
		[current instanceof Quaternion, Animation.ANIMATIONTYPE_QUATERNION],
		[typeof current === "number" || typeof firstValue === "number", Animation.ANIMATIONTYPE_FLOAT],
		[Array.isArray(firstValue) && firstValue.length === 3, Animation.ANIMATIONTYPE_VECTOR3],
	];
	const found = types.find(([isType]) => isType);
	if (!found || !isValue) {
		throw new Error("Unable to infer the animation data type from the target property or the provided keys.");
	}
	return found[1];
}

/**
 * Gives back new keys in order of frame, so frames 60 and 0 come out as 0 and 60. The agent's own
 * list keeps its order, because map makes the array that sort changes.
 */
function readKeys(keys: unknown, current: unknown, type: number, path: string) {
	// Number.isFinite refuses numeric strings such as "60" as well as NaN, and `?.` makes a null
	// key fail instead of crash. A value of null gets through here but fails the type check that
	// follows.
	const isKey = (key: PlainRecord | null) => Number.isFinite(key?.["frame"]) && key?.["value"] !== undefined;
	if (!Array.isArray(keys) || keys.length === 0 || !keys.every(isKey)) {
		throw new Error('`keys` must be a list of at least one { "frame": number, "value": number or list }.');
	}
	// Numbers and arrays can't be interpolated.
	const isFloat = type === Animation.ANIMATIONTYPE_FLOAT;
	if (!keys.every(({ value }) => (isFloat ? Number.isFinite(value) : Array.isArray(value)))) {
		throw new Error(`The values of \`keys\` must be ${isFloat ? "numbers" : "lists of numbers"}.`);
	}
	// With no current value there is nothing to model the conversion on, so the list is turned
	// into a Vector3 directly. Otherwise the last part of the path goes along, such as "y" for
	// "rotation.y".
	const isBare = (current === undefined || current === null) && type === Animation.ANIMATIONTYPE_VECTOR3;
	const read = (value: unknown) => (isBare ? toVector3(value) : coerceValueForExistingProperty(current, value, path.split(".").at(-1)));
	return keys.map(({ frame, value }) => ({ frame, value: read(value) })).sort((a, b) => a.frame - b.frame);
}

export const animationsHandlers: HandlersOf<typeof animationsTools> = {
	list_animation_groups: (scene) => ({
		groups: listShown(scene, "animationGroups").map(({ name, from, to, isPlaying, targetedAnimations }) => ({
			...{ name, from, to, isPlaying },
			targetedAnimationCount: targetedAnimations.length,
		})),
	}),

	play_animation_group(scene, { name, loop = true, speed, from, to }, { editor }) {
		const group = findGroup(scene, name);
		// Must come before the defaults are read: a group still playing at a borrowed speed would
		// pass that on as its own.
		stopAnimations(scene, [group]);
		previewAnimations([group], { loop, speed: speed ?? group.speedRatio, from: from ?? group.from, to: to ?? group.to });
		showInInspector(editor, scene);
		return { playing: true, name: group.name };
	},

	stop_animation_group(scene, { name }, { editor }) {
		// An empty name counts as none. An unknown one throws in findGroup before anything is
		// stopped.
		stopAnimations(scene, name ? [findGroup(scene, name)] : undefined);
		showInInspector(editor, scene);
		return { stopped: true };
	},

	create_animation(scene, { nodeId, nodeName, name, targetProperty, keys, framesPerSecond = 60, loopMode }, { editor }) {
		const node = resolveEditableNode(scene, nodeId, nodeName);
		if (typeof name !== "string" || !name) {
			throw new Error("The `name` of the new group is required.");
		}
		// From here to setKeys a bad request can still be refused without loss: the old group and
		// the node's rotation are untouched until the keys have passed.
		const current = readPath(node, targetProperty);
		const type = findType(current, keys?.[0]?.value);
		const sorted = readKeys(keys, current, type, targetProperty);
		const mode = loopModes.get(loopMode) ?? Animation.ANIMATIONLOOPMODE_CYCLE;
		const animation = new Animation(name, targetProperty, framesPerSecond, type, mode);
		animation.setKeys(sorted);
		const previous = findOwn(scene, "animationGroups", "name", name);
		if (previous) {
			removeGroup(scene, previous);
		}
		// If the path animates the rotation of a node turned by a quaternion, the quaternion gives
		// way to equal Euler angles, so the node keeps its pose and the animated angle takes
		// effect.
		const group = changeWithoutPreview(() => {
			rotateByEulerAngles(node, targetProperty);
			return new AnimationGroup(name, scene);
		});
		group.addTargetedAnimation(animation, node);
		showInInspector(editor, scene);
		// A property that reads as undefined is animated all the same, but its path is reported
		// back, so that a slip like "heigth" gets noticed. Null doesn't count as unknown.
		const unknown = tellUnknown(current === undefined ? [targetProperty] : []);
		return { name, from: group.from, to: group.to, targetedAnimationCount: group.targetedAnimations.length, ...unknown };
	},

	delete_animation_group(scene, { name }, { editor }) {
		removeGroup(scene, findGroup(scene, name));
		showInInspector(editor, scene);
		return { deleted: true };
	},
};
