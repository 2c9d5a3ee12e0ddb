/*
 * Turns the converter's animations into tracks: one node, one property, and flat lists of frames
 * and values. It relies on the chains that readNodes collected, because a channel may target a
 * helper node that doesn't exist in the result. A node whose chain is a single link keeps its own
 * keys. For a longer chain, the matrices of all links are sampled at every key time, multiplied
 * and decomposed again.
 */
import { Matrix, Quaternion, Vector3 } from "korvale/maths";
import type { AssimpAnimation, AssimpDocument, AssimpKeys } from "./document.ts";
import { convertPositionKey, convertRotationKey, convertScalingKey } from "./left-handed.ts";
import type { ConvertedAnimation, ConvertedTrack } from "./model.ts";
import { type ChainLink, joinChain, type ReadNodes } from "./read-nodes.ts";

type Channel = NonNullable<AssimpAnimation["channels"]>[number];

const defaultSpeed = 30;

export function readAnimations({ animations = [] }: AssimpDocument, { chains, byName }: ReadNodes): ConvertedAnimation[] {
	// Of nodes that share a name, byName holds only the last, so only that one gets tracks. With
	// "arm" at 3 and at 7, node 7 moves and node 3 stays still.
	const isFound = new Set(byName.values());
	return animations.flatMap(({ name, tickspersecond, duration, channels = [] }) => {
		// When two channels have the same name, the later one replaces the earlier.
		const byTarget = new Map(channels.map((channel) => [channel.name, channel]));
		const tracks = chains.flatMap((chain, node) => (isFound.has(node) ? readTracks(chain, node, byTarget) : []));
		if (tracks.length === 0) {
			return [];
		}
		const from = Math.min(...tracks.map(({ frames }) => frames[0]!));
		// No track is empty, so its first and last frames exist. A missing or zero duration falls
		// back to the start and has no effect; one that is longer than the keys keeps the pause at
		// the end: keys up to 40 and a duration of 50 end at 50.
		const to = Math.max(duration || from, ...tracks.map(({ frames }) => frames.at(-1)!));
		return [{ name: name || "animation", framesPerSecond: tickspersecond || defaultSpeed, from, to, tracks }];
	});
}

function readTracks(chain: ChainLink[], node: number, channels: ReadonlyMap<string, Channel>): ConvertedTrack[] {
	const moving = chain.filter(({ name }) => channels.has(name));
	if (moving.length === 0) {
		return [];
	}
	// With one link, that link is the moving one, so its channel exists. Its keys already describe
	// the whole transform, and each property can keep its own key times.
	return chain.length === 1 ? readOwnKeys(channels.get(chain[0]!.name)!, node) : joinKeys(chain, node, channels);
}

function readOwnKeys({ positionkeys, rotationkeys, scalingkeys }: Channel, node: number): ConvertedTrack[] {
	const track = (property: ConvertedTrack["property"], keys: AssimpKeys | undefined, read: (value: number[]) => Vector3 | Quaternion) =>
		keys?.length
			? [
					makeTrack(
						node,
						property,
						keys.map(([time]) => time),
						keys.map(([, value]) => read(value)),
					),
				]
			: [];
	return [
		...track("position", positionkeys, convertPositionKey),
		...track("rotationQuaternion", rotationkeys, convertRotationKey),
		...track("scaling", scalingkeys, convertScalingKey),
	];
}

function makeTrack(node: number, property: ConvertedTrack["property"], frames: number[], values: (Vector3 | Quaternion)[]): ConvertedTrack {
	return { node, property, frames: Float64Array.from(frames), values: Float32Array.from(values.flatMap((value) => value.asArray())) };
}

/** The helper nodes that make up a node's transform are animated separately: their keys are combined to keys of the node. */
function joinKeys(chain: ChainLink[], node: number, channels: ReadonlyMap<string, Channel>): ConvertedTrack[] {
	// Made once for all frames, since each sampler remembers how far it has advanced in its keys.
	const links = chain.map(({ name, matrix }) => readMatrices(matrix, channels.get(name)));
	const keys = chain.flatMap(({ name }) => {
		const { positionkeys = [], rotationkeys = [], scalingkeys = [] } = channels.get(name) ?? {};
		return [...positionkeys, ...rotationkeys, ...scalingkeys];
	});
	// The times of all links and properties, without duplicates. The sort is needed because the
	// samplers can't go back: keys at 0 and 20 on one link and at 10 on another give 0, 10, 20.
	const frames = [...new Set(keys.map(([time]) => time))].sort((a, b) => a - b);
	if (frames.length === 0) {
		return [];
	}
	const [positions, rotations, scalings]: [Vector3[], Quaternion[], Vector3[]] = [[], [], []];
	for (const frame of frames) {
		// New objects for each frame, because decompose fills them and the lists keep them.
		const [scaling, rotation, position] = [new Vector3(), new Quaternion(), new Vector3()];
		joinChain(links.map((getMatrix) => getMatrix(frame))).decompose(scaling, rotation, position);
		// Of the two quaternions for a rotation, use the one nearer to the previous key.
		rotations.push(rotations.length > 0 && rotation.dot(rotations.at(-1)!) < 0 ? rotation.negate() : rotation);
		positions.push(position);
		scalings.push(scaling);
	}
	return [
		makeTrack(node, "position", frames, positions),
		makeTrack(node, "rotationQuaternion", frames, rotations),
		makeTrack(node, "scaling", frames, scalings),
	];
}

/** The matrix of a link of the chain at a given frame. */
function readMatrices(matrix: Matrix, channel: Channel | undefined): (frame: number) => Matrix {
	if (!channel) {
		return () => matrix;
	}
	// A property without keys keeps its value from the link's own matrix: a channel that only
	// rotates doesn't move the link to the origin.
	const [scaling, rotation, position] = [new Vector3(), new Quaternion(), new Vector3()];
	matrix.decompose(scaling, rotation, position);
	const positionAt = findBetween(channel.positionkeys, convertPositionKey, Vector3.Lerp, position);
	const rotationAt = findBetween(channel.rotationkeys, convertRotationKey, Quaternion.Slerp, rotation);
	const scalingAt = findBetween(channel.scalingkeys, convertScalingKey, Vector3.Lerp, scaling);
	return (frame) => Matrix.Compose(scalingAt(frame), rotationAt(frame), positionAt(frame));
}

function findBetween<T>(
	keys: AssimpKeys | undefined,
	read: (value: number[]) => T,
	mix: (a: T, b: T, t: number) => T,
	usual: T,
): (frame: number) => T {
	if (!keys?.length) {
		return () => usual;
	}
	const values = keys.map(([, value]) => read(value));
	// Frames are requested in ascending order.
	let next = 0;
	return (frame) => {
		while (next < keys.length && keys[next]![0] < frame) {
			next++;
		}
		// Before the first key and after the last one, the nearest value holds.
		if (next === 0 || next === keys.length) {
			return values[Math.min(next, keys.length - 1)]!;
		}
		// The earlier key is always before the frame and the later one at or after it, so the
		// divisor isn't zero. With keys at 0, 10 and 20, frame 15 mixes the last two by 0.5, and
		// frame 10 mixes the first two by 1, which gives the key at 10.
		const [before, after] = [keys[next - 1]![0], keys[next]![0]];
		return mix(values[next - 1]!, values[next]!, (frame - before) / (after - before));
	};
}
