import { type AnimationGroup, type Node, PhysicsMotionType, type Quaternion, type Scene, type TransformNode } from "korvale";
import { type Cinematic, type EnabledObject, getAnimationTypeForObject } from "korvale-editor-tools";
import { isDisposed } from "../../../tools/disposed.ts";
import { isArcRotateCamera, isCamera, isNode } from "../../../tools/guards/nodes.ts";
import { copyAnimatedValue, restoreAnimatedValue } from "../../../tools/scene/animated-values.ts";
import { listShown } from "../../../tools/scene/contents.ts";
import { copyValue, readAnimatedValue } from "../../timeline/animated-value.ts";
import { getChannels } from "./curves/geometry.ts";

interface Comparable {
	asArray?(): number[];
}

function areEqual(a: unknown, b: unknown): boolean {
	const [first, second] = [a, b].map((value) => (value as Comparable | null | undefined)?.asArray?.());
	return first && second ? first.length === second.length && first.every((number, index) => number === second[index]) : a === b;
}

/** One value that a cinematic animates. */
interface Moved {
	object: object;
	name: string;
	read(): unknown;
	write(value: unknown): void;
	/** The user's value. */
	resting: unknown;
	/** The user's value when the cursor came to this frame. What was set since is a pose, until the cursor goes on. */
	own: unknown;
	/** The value when it was last read. */
	shown: unknown;
	/** By the current cinematic. If only an earlier one has animated it, changes while this one plays are the user's. */
	isAnimated: boolean;
}

/** A change by the user while a frame was shown, converted to values without the preview. */
interface Change {
	moved: Moved;
	before: unknown;
	after: unknown;
}

/** What was set by hand for a key. */
export interface Pose {
	/** A key has it: the scene gets its own value back, and the shown frame stays as it is. */
	leave(): void;
	/** It is the scene's again. */
	bringBack(): void;
}

/** Changes by undo steps while a frame was shown. Their undo only knows the previewed values, and not those without the preview. */
const changesOfSteps = new WeakMap<object, { changes: Change[]; isUndone: boolean; visit: object }>();

/** Merges a value of which only some components have changed since it was `known`: the others are taken from `other`. */
function keepChanged(present: unknown, known: unknown, other: unknown): unknown {
	if (areEqual(present, known)) {
		return other;
	}
	const channels = getChannels(present);
	if (channels.length === 0 || [known, other].some((value) => getChannels(value) !== channels)) {
		return present;
	}
	type Numbers = Record<string, number>; // of the same type as the present value
	const joined = copyValue(present) as Numbers;
	for (const name of channels) {
		if (joined[name] === (known as Numbers)[name]) {
			joined[name] = (other as Numbers)[name]!;
		}
	}
	return joined;
}

/** "position" and "position.x" count as one: two records of the same value would overwrite each other. */
function findWhole(object: object, path: string): string {
	const holderPath = path.split(".").slice(0, -1).join(".");
	return getAnimationTypeForObject(readAnimatedValue(object, holderPath)) === null ? path : holderPath;
}

const transformProperties = ["position", "rotation", "rotationQuaternion", "scaling"];

/** What places a camera, in the order in which it is restored: an orbiting camera computes its angles anew when its target moves. */
const orbitProperties = ["target", "alpha", "beta", "radius"];
const cameraProperties = ["position", "rotation", "rotationQuaternion"];

/** The values that a track with this path changes. */
function findChanged(object: object, path: string): string[] {
	const [name] = path.split(".") as [string];
	if (isArcRotateCamera(object)) {
		return name === "position" ? orbitProperties.slice(1) : [orbitProperties.includes(name) ? name : path];
	}
	if (isCamera(object) && name === "target") {
		return cameraProperties.slice(1);
	}
	return name === "rotation" && isNode(object) ? [path, "rotationQuaternion"] : [path]; // the quaternion would win
}

/**
 * Everything that a cinematic animates in the edited scene. Showing a frame is no edit: without the preview, each value is the
 * user's own. If the user changes a value while a frame is shown, the new one is kept.
 */
export class AnimatedState {
	private readonly _moved = new Map<object, Map<string, Moved>>();
	/** Objects that are moved by the cinematic, and not by their physics body. */
	private _driven = new Set<object>();
	private _bodies: { node: TransformNode; wasDisabled: boolean }[] = [];
	private _isShown = false;
	/** An undo step is being applied, for which all values are without the preview. */
	private _isInStep = false;
	/** Changes each time that the cursor comes to a frame. */
	private _visit = {};

	get isShown(): boolean {
		return this._isShown;
	}

	/** The shown frame has its own values for this object. */
	isChanged(object: object): boolean {
		return this._isShown && [...(this._moved.get(object)?.values() ?? [])].some(({ isAnimated }) => isAnimated);
	}

	/** Collects the values that these animation groups and events affect, while nothing is previewed. */
	take({ targetedAnimations }: AnimationGroup, { tracks }: Cinematic): void {
		// An earlier frame or playback may have changed objects that this cinematic doesn't animate, and the user may have edited
		// them since.
		for (const [moved, present] of this._readAll()) {
			moved.own = keepChanged(present, moved.resting, moved.own);
			moved.resting = moved.shown = present;
			moved.isAnimated = false;
		}
		this._driven.clear();
		for (const { animation, target } of targetedAnimations) {
			const changed = findChanged(target, animation.targetProperty);
			const places = !isCamera(target) ? [] : isArcRotateCamera(target) ? orbitProperties : cameraProperties;
			// A camera is restored as a whole: each of these values may change the others.
			for (const path of changed.some((path) => places.includes(path.split(".")[0]!)) ? places : changed) {
				this._takeProperty(target, path);
			}
			if (transformProperties.includes(animation.targetPropertyPath[0]!)) {
				this._driven.add(target);
			}
		}
		for (const { data } of tracks.flatMap(({ keyFrameEvents = [] }) => keyFrameEvents)) {
			if (data?.type === "set-enabled" && data.node?.setEnabled) {
				const node = data.node as EnabledObject & object; // such as a node
				this._take(node, "isEnabled()", {
					read: () => node.isEnabled(false),
					write: (isEnabled) => node.setEnabled(isEnabled as boolean),
				});
			}
		}
	}

	private _takeProperty(object: object, animatedPath: string) {
		const path = findWhole(object, animatedPath);
		this._take(object, path, {
			read() {
				if (isCamera(object)) {
					object.getWorldMatrix(); // it only turns to its target, or computes its angles, when it is used
				}
				return copyAnimatedValue(object, path);
			},
			write: (value) => restoreAnimatedValue(object, path, value),
		});
	}

	private _take(object: object, name: string, access: Pick<Moved, "read" | "write">) {
		const values = this._moved.get(object) ?? new Map<string, Moved>();
		this._moved.set(object, values);
		const known = values.get(name);
		if (known) {
			known.isAnimated = true;
		} else {
			const value = access.read();
			values.set(name, { object, name, ...access, resting: value, own: value, shown: value, isAnimated: true });
		}
	}

	private *_list(): Generator<Moved> {
		for (const [object, values] of this._moved) {
			if (isDisposed(object)) {
				this._moved.delete(object);
			} else {
				yield* values.values();
			}
		}
	}

	/** All values are read before any is written: two meshes may share a material that the cinematic animates on both. */
	private _readAll(): [Moved, unknown][] {
		return [...this._list()].map((moved) => [moved, moved.read()]);
	}

	/** The cursor comes to a frame: what was set by hand until now is the scene's. */
	arrive(): void {
		this._visit = {};
		for (const moved of this._list()) {
			moved.own = moved.resting;
		}
	}

	/** Shows again what was set by hand since the cursor came to this frame. */
	showPoses(): void {
		for (const [moved, present] of this._readAll()) {
			if (!areEqual(moved.resting, moved.own)) {
				moved.write(keepChanged(moved.resting, moved.own, present));
			}
		}
	}

	/** Null if nothing was set by hand for this path since the cursor came to this frame. */
	findPose(object: object, animatedPath: string): Pose | null {
		this.settle();
		const poses = findChanged(object, animatedPath).flatMap((path): Change[] => {
			const whole = findWhole(object, path);
			const moved = this._moved.get(object)?.get(whole);
			if (!this._isShown || !moved) {
				return [];
			}
			const { resting: before, own } = moved;
			const part = path.slice(whole.length + 1);
			const after = part ? Object.assign(copyValue(before) as object, { [part]: (own as Record<string, unknown>)[part] }) : own;
			return areEqual(before, after) ? [] : [{ moved, before, after }];
		});
		if (poses.length === 0) {
			return null;
		}
		return {
			leave: () => {
				for (const { moved, after } of poses) {
					if (this._isShown && !this._isInStep) {
						moved.resting = after;
					} else {
						moved.write(after);
					}
				}
			},
			bringBack() {
				for (const { moved, before } of poses) {
					moved.write(before);
				}
			},
		};
	}

	/** Call it after the cinematic has shown a frame. */
	remember(): void {
		this._isShown = true;
		for (const moved of this._list()) {
			moved.shown = moved.read();
			if (!moved.isAnimated) {
				moved.resting = moved.shown;
			}
		}
	}

	/** Values that differ from the shown frame were edited by the user, and are kept. Returns these. */
	settle(): Change[] {
		this.endStep();
		if (!this._isShown) {
			return [];
		}
		const changes: Change[] = [];
		for (const moved of this._list()) {
			const present = moved.read();
			if (!areEqual(present, moved.shown)) {
				const before = moved.resting;
				const quaternion = moved.name === "rotation" ? this._moved.get(moved.object)?.get("rotationQuaternion") : undefined;
				const turned = quaternion && !quaternion.shown ? (quaternion.resting as Quaternion | null | undefined) : null;
				moved.resting = keepChanged(present, moved.shown, turned?.toEulerAngles() ?? before);
				moved.shown = present;
				changes.push({ moved, before, after: moved.resting });
				if (quaternion && turned) {
					// The cinematic turns the node by its angles. So has the user now, and the quaternion would win.
					quaternion.resting = null;
					changes.push({ moved: quaternion, before: turned, after: null });
				}
			}
		}
		return changes;
	}

	/** Edits must see the user's own values: they may copy them, for instance when they clone an object. */
	beginStep(): void {
		this.settle();
		if (this._isShown) {
			this._isInStep = true;
			for (const moved of this._list()) {
				moved.write(moved.resting);
			}
		}
	}

	/** Shows the frame again, with the values that the edit has changed. */
	endStep(): Change[] {
		if (!this._isInStep) {
			return [];
		}
		this._isInStep = false;
		const changes: Change[] = [];
		for (const [moved, present] of this._readAll()) {
			const before = moved.resting;
			moved.shown = keepChanged(present, before, moved.shown);
			moved.write(moved.shown);
			if (!areEqual(present, before)) {
				moved.resting = present;
				changes.push({ moved, before, after: present });
			}
		}
		return changes;
	}

	/** Call it after an undo step was applied, undone or redone. */
	follow(step: object): void {
		const changes = [...this.endStep(), ...this.settle()];
		const known = changesOfSteps.get(step);
		if (!known) {
			changesOfSteps.set(step, { changes, isUndone: false, visit: this._visit });
			return;
		}
		known.isUndone = !known.isUndone;
		for (const { moved, before, after } of known.changes.filter(({ moved }) => !isDisposed(moved.object))) {
			moved.resting = known.isUndone ? before : after;
			if (!this._isShown) {
				moved.write(moved.resting);
			}
		}
		if (known.visit !== this._visit) {
			this.arrive(); // it is older than all poses in this frame
		}
	}

	/** Restores the user's values. */
	rest(): void {
		this.settle();
		if (this._isShown) {
			this._isShown = false;
			for (const moved of this._list()) {
				moved.write(moved.resting);
			}
		}
	}

	/** Restores the user's values temporarily: the result shows the frame again. */
	visitRest(isPlaying: boolean): () => void {
		if (!this._isShown || this._isInStep) {
			return () => {};
		}
		const returns = this._readAll().map(([moved, present]) => {
			moved.write(isPlaying && moved.isAnimated ? moved.resting : keepChanged(present, moved.shown, moved.resting));
			return () => moved.write(present);
		});
		return () => {
			for (const goBack of returns) {
				goBack();
			}
		};
	}

	/** The scene goes, with everything in it. */
	forget(): void {
		this._moved.clear();
		this._driven.clear();
		this._bodies = [];
		this._isShown = this._isInStep = false;
	}

	/**
	 * Starts physics: bodies fall and can be pushed, beginning at the positions of their nodes. Objects that the cinematic
	 * animates aren't affected by it.
	 */
	releaseBodies(scene: Scene): void {
		for (const node of [...listShown(scene, "meshes"), ...listShown(scene, "transformNodes")]) {
			const body = node.physicsBody;
			if (!body || this._driven.has(node)) {
				continue;
			}
			for (const path of transformProperties) {
				this._takeProperty(node, path);
			}
			this._bodies.push({ node, wasDisabled: body.disableSync });
			body.disableSync = false;
			if (body.getMotionType() === PhysicsMotionType.DYNAMIC) {
				node.computeWorldMatrix(true);
				body.setTransform(node.getAbsolutePosition().clone(), node.getAbsoluteRotation().clone());
			}
		}
	}

	/** Stops physics. `rest` then restores the positions of the nodes. */
	holdBodies(): void {
		for (const { node, wasDisabled } of this._bodies.splice(0)) {
			const body = node.physicsBody;
			if (body) {
				body.disableSync = wasDisabled;
				const still = node.position.scale(0);
				body.setLinearVelocity(still);
				body.setAngularVelocity(still);
			}
		}
	}

	/** Enables and disables objects as the cinematic's events have done up to a frame. `isIncluded`: including those on that frame. */
	switchObjects({ tracks }: Cinematic, frame: number, isIncluded = true): void {
		const events = tracks.flatMap(({ keyFrameEvents = [] }) => keyFrameEvents).sort((a, b) => a.frame - b.frame);
		const states = new Map<Node, boolean>();
		for (const { frame: at, data } of events) {
			if (data?.type === "set-enabled" && data.node?.setEnabled) {
				const node = data.node as EnabledObject & Node; // particle systems have a switch as well
				states.set(node, at < frame || (isIncluded && at === frame) ? data.value : (states.get(node) ?? this._getResting(node)));
			}
		}
		for (const [node, isEnabled] of states) {
			if (node.isEnabled(false) !== isEnabled) {
				node.setEnabled(isEnabled);
			}
		}
	}

	private _getResting(node: object): boolean {
		return (this._moved.get(node)?.get("isEnabled()")?.resting ?? true) as boolean; // as `take` has read it
	}
}
