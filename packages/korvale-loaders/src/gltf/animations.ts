/*
 * Makes one animation group for each animation of a file. Every channel's times and values become
 * keys in `readKeys`, which then drive either a property of a node or the influence of morph
 * targets. The maps of nodes and morph targets have to be filled before, since channels whose
 * target isn't in them are passed over.
 */
import {
	Animation,
	AnimationGroup,
	type AnimationKey,
	type MorphTargetManager,
	Quaternion,
	type Scene,
	type TransformNode,
	Vector3,
} from "korvale";
import type { AccessorReader } from "./accessors.ts";
import { entry, own } from "./checks.ts";
import type { GltfAnimation } from "./gltfTypes.ts";

const framesPerSecond = 60;

interface Track {
	times: Float32Array;
	values: Float32Array;
	interpolation: string;
}

const vector = (values: Float32Array, at: number) => Vector3.FromArray(values, at);
/**
 * Morph weights have no row here: they aren't a property of the node and are handled apart in
 * `buildAnimation`.
 */
const properties: Record<string, { property: string; type: number; size: number; read: (values: Float32Array, at: number) => unknown }> = {
	translation: { property: "position", type: Animation.ANIMATIONTYPE_VECTOR3, size: 3, read: vector },
	scale: { property: "scaling", type: Animation.ANIMATIONTYPE_VECTOR3, size: 3, read: vector },
	rotation: {
		property: "rotationQuaternion",
		type: Animation.ANIMATIONTYPE_QUATERNION,
		size: 4,
		read: (values, at) => Quaternion.FromArray(values, at),
	},
};

/** `size` numbers make one value; of several values at each time (`stride`), the one at `offset` is read. */
function readKeys(
	track: Track,
	size: number,
	stride: number,
	offset: number,
	read: (values: Float32Array, at: number) => unknown,
): AnimationKey[] {
	const { times, values, interpolation } = track;
	const isCubic = interpolation === "CUBICSPLINE";
	// With cubic curves each time has three sets of numbers. Five times for two morph targets need
	// 5 * 2 * 3 = 30 values; surplus ones are ignored.
	if (values.length < times.length * stride * (isCubic ? 3 : 1)) {
		throw new Error("an animation has fewer values than times");
	}
	// The format's tangents count by the second, the engine's by the frame.
	const readTangent = (at: number) =>
		read(
			values.subarray(at, at + size).map((value) => value / framesPerSecond),
			0,
		);
	return Array.from(times, (time, index) => {
		const frame = time * framesPerSecond;
		if (isCubic) {
			// For each time come all incoming tangents, then all values, then all outgoing
			// tangents. For a rotation (size and stride 4), the key with index 2 has them at 24,
			// 28 and 32.
			const at = index * stride * 3 + offset;
			return { frame, inTangent: readTangent(at), value: read(values, at + stride), outTangent: readTangent(at + stride * 2) };
		}
		const key: AnimationKey = { frame, value: read(values, index * stride + offset) };
		if (interpolation === "STEP") {
			key.interpolation = Animation.KEY_STEP;
		}
		return key;
	});
}

function makeAnimation(name: string, property: string, type: number, keys: AnimationKey[]): Animation {
	const animation = new Animation(name, property, framesPerSecond, type);
	animation.setKeys(keys);
	return animation;
}

export function buildAnimation(
	record: GltfAnimation,
	index: number,
	nodes: Map<number, TransformNode>,
	morphs: Map<number, MorphTargetManager[]>,
	accessors: AccessorReader,
	scene: Scene,
): void {
	const group = new AnimationGroup(record.name || `animation${index}`, scene);
	group.id = `animation${index}`;
	for (const { sampler, target } of record.channels) {
		const { input, output, interpolation = "LINEAR" } = entry(record.samplers, sampler, "sampler");
		// No node has the index -1, so a channel without a target finds nothing in either map.
		const node = target.node ?? -1;
		// Read before the target is looked up, so damaged data is reported even if its node wasn't
		// built.
		const track: Track = { times: accessors.readFloats(input), values: accessors.readFloats(output), interpolation };
		const row = own(properties, target.path);
		const animated = nodes.get(node);
		if (row && animated) {
			const keys = readKeys(track, row.size, row.size, 0, row.read);
			group.addTargetedAnimation(makeAnimation(`${group.name}.${row.property}`, row.property, row.type, keys), animated);
		}
		if (target.path !== "weights") {
			continue;
		}
		// A mesh of several parts has one manager for each part with morph targets, and the same
		// weights drive them all.
		for (const manager of morphs.get(node) ?? []) {
			for (let morph = 0; morph < manager.numTargets; morph++) {
				// The weights of all targets stand side by side for each time. With three targets,
				// target 1 at time 2 is number 2 * 3 + 1 = 7.
				const keys = readKeys(track, 1, manager.numTargets, morph, (values, at) => values[at]);
				const animation = makeAnimation(`${group.name}.influence`, "influence", Animation.ANIMATIONTYPE_FLOAT, keys);
				group.addTargetedAnimation(animation, manager.getTarget(morph));
			}
		}
	}
	// Happens if none of the targets were built, for example when only some nodes were asked for.
	if (group.targetedAnimations.length === 0) {
		group.dispose();
	}
}
