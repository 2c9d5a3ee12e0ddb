import { type AnimationGroup, type Node, PhysicsMotionType, type Scene, type TransformNode } from "korvale";
import type { Cinematic, EnabledObject } from "korvale-editor-tools";
import { isDisposed } from "../../../tools/disposed.ts";
import { readMovedValue, writeMovedValue } from "../../../tools/scene/moved-values.ts";
import { copyValue } from "../../timeline/animated-value.ts";
import { getChannels } from "./curves/geometry.ts";

interface Comparable {
	asArray?(): number[];
}

function areEqual(a: unknown, b: unknown): boolean {
	const [first, second] = [a, b].map((value) => (value as Comparable | null | undefined)?.asArray?.());
	return first && second ? first.length === second.length && first.every((number, index) => number === second[index]) : a === b;
}

/** One value that a film moves. */
interface Moved {
	object: object;
	read(): unknown;
	write(value: unknown): void;
	/** As the user has left it. */
	resting: unknown;
	/** As the film has shown it last. */
	shown: unknown;
	/** Which values at rest belonged to what was seen once: an undo brings back what the user saw. */
	former: { seen: unknown; resting: unknown }[];
}

const mostFormer = 200;

/**
 * What a value is at rest once it was changed on a picture. The user may have typed one number of a place: the others are none
 * of his. `isStep`: an undo or redo changed it, so that what was seen once is meant.
 */
function findResting(present: unknown, { shown, resting, former }: Moved, isStep: boolean): unknown {
	const channels = getChannels(present);
	const known = isStep ? former.toReversed() : [];
	if (channels.length === 0 || [shown, resting].some((value) => getChannels(value) !== channels)) {
		const same = known.find(({ seen }) => areEqual(seen, present));
		return same ? same.resting : present;
	}
	type Numbers = Record<string, number>; // of the same type as the present value
	const joined = copyValue(present) as Numbers;
	for (const name of channels) {
		const source =
			joined[name] === (shown as Numbers)[name] ? resting : known.find(({ seen }) => (seen as Numbers)[name] === joined[name])?.resting;
		joined[name] = (source as Numbers | undefined)?.[name] ?? joined[name]!;
	}
	return joined;
}

const places = ["position", "rotation", "rotationQuaternion", "scaling"];

/**
 * Everything that a film moves in the edited scene. A picture of the film edits nothing: at rest each value is what the user
 * has made it. What he changes by hand on such a picture is his from then on.
 */
export class Stage {
	private readonly _moved = new Map<object, Map<string, Moved>>();
	private _bodies: { node: TransformNode; wasDisabled: boolean }[] = [];
	private _isShown = false;

	get isShown(): boolean {
		return this._isShown;
	}

	/** Takes what these groups and events move, while all of it is at rest. */
	take({ targetedAnimations }: AnimationGroup, { tracks }: Cinematic): void {
		// The user may have moved what an earlier picture or playback has moved, and this film doesn't.
		for (const moved of this._list()) {
			moved.resting = moved.shown = moved.read();
		}
		for (const { animation, target } of targetedAnimations) {
			this._takeProperty(target, animation.targetProperty);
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

	private _takeProperty(object: object, path: string) {
		this._take(object, path, {
			read: () => readMovedValue(object, path),
			write: (value) => writeMovedValue(object, path, value),
		});
	}

	private _take(object: object, name: string, access: Pick<Moved, "read" | "write">) {
		const values = this._moved.get(object) ?? new Map<string, Moved>();
		this._moved.set(object, values);
		if (!values.has(name)) {
			const value = access.read();
			values.set(name, { object, ...access, resting: value, shown: value, former: [] });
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

	/** The film has shown a picture. */
	remember(): void {
		this._isShown = true;
		for (const moved of this._list()) {
			moved.shown = moved.read();
		}
	}

	/** What differs from the picture was changed by hand, or by an undo or redo. */
	settle(isStep = false): void {
		if (!this._isShown) {
			return;
		}
		for (const moved of this._list()) {
			const present = moved.read();
			if (areEqual(present, moved.shown)) {
				continue;
			}
			const resting = findResting(present, moved, isStep);
			moved.former.push({ seen: moved.shown, resting: moved.resting }, { seen: present, resting });
			moved.former.splice(0, moved.former.length - mostFormer);
			moved.resting = resting;
			moved.shown = present;
		}
	}

	/** Everything goes back to where the user has left it. */
	rest(): void {
		this.settle();
		if (this._isShown) {
			this._isShown = false;
			for (const moved of this._list()) {
				moved.write(moved.resting);
			}
		}
	}

	/** The scene goes, with everything in it. */
	forget(): void {
		this._moved.clear();
	}

	/** Bodies fall and are pushed from now on, beginning where their nodes stand. Those that the film moves stay its own. */
	releaseBodies(scene: Scene): void {
		for (const node of [...scene.meshes, ...scene.transformNodes]) {
			const body = node.physicsBody;
			const isFilmed = [...(this._moved.get(node)?.keys() ?? [])].some((path) => places.includes(path.split(".")[0]!));
			if (!body || isFilmed) {
				continue;
			}
			for (const path of places) {
				this._takeProperty(node, path);
			}
			this._bodies.push({ node, wasDisabled: body.disableSync });
			body.disableSync = false;
			if (body.getMotionType() === PhysicsMotionType.DYNAMIC) {
				node.computeWorldMatrix(true);
				body.placeAt(node.getAbsolutePosition().clone(), node.getAbsoluteRotation().clone());
			}
		}
	}

	/** They come to rest. `rest` then puts their nodes back. */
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

	/** Switches objects as the film's events have done it up to a frame; `isIncluded`: those on it as well. */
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
