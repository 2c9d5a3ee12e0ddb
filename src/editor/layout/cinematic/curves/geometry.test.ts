/*
 * Checks that an animated value is the same in the file, in the played scene and in the drawn
 * curve. For each type of value and each set of tangents it builds a film of one track with a cut
 * in the middle, reads it and expects the same record when it is written again. It then plays the
 * generated group and compares frames with the keys, and with points on the Bézier curves from
 * `getSegment`.
 */
import { Color3, Color4, Matrix, NullEngine, type PlainRecord, Quaternion, Scene, TransformNode, Vector2, Vector3 } from "korvale";
import { type CinematicValueKey, generateCinematicAnimationGroup, getCinematicValues } from "korvale-editor-tools";
import { describe, expect, test } from "vitest";
import { readCinematic, serializeCinematic } from "../document.ts";
import { type End, getEditableProperties, getEditablePropertyValue, getSegment } from "./geometry.ts";

const rotate = (angle: number) => new Vector3(0, angle, 0).toQuaternion();
const turned = (angle: number) => rotate(angle).toRotationMatrix().asArray();

/** Four values as the file has them, a tangent, and what the property is before. */
const types: [name: string, present: unknown, values: unknown[], tangent: unknown, channels: number][] = [
	["number", 0, [2, -3, 50, 0], 0.5, 1],
	["vector of two", new Vector2(), [[0, 1], [5, -2], [300, 0], [1, 1]], [1, -0.5], 2], // biome-ignore format: a table
	["vector of three", new Vector3(), [[0, 1, 2], [5, -2, 0], [300, 0, 9], [1, 1, 1]], [1, -0.5, 0], 3], // biome-ignore format: a table
	["colour", new Color3(), [[0, 0.5, 1], [1, 1, 0], [0, 0, 0], [1, 1, 1]], [0.01, 0, -0.01], 3], // biome-ignore format: a table
	["colour with alpha", new Color4(), [[0, 0.5, 1, 1], [1, 1, 0, 0], [0, 0, 0, 1], [1, 1, 1, 0.5]], [0.01, 0, -0.01, 0], 4], // biome-ignore format: a table
	["quaternion", new Quaternion(), [0, 0.2, 2, 3].map((angle) => rotate(angle).asArray()), [0, 0, 0, 0], 0],
	["matrix", new Matrix(), [0, 2.8, 0.5, 1].map(turned), new Array(16).fill(0), 0],
];

// `channels` is how many curves the type has. With 0, for quaternions and matrices, the last loop
// doesn't run and just file and playback are compared.
describe.each(types)("a %s", (_, present, [first, before, after, last], tangent, channels) => {
	// The third case has an explicit null on one side, which must come back as null and not
	// vanish.
	test.each([{}, { inTangent: tangent, outTangent: tangent }, { outTangent: tangent, inTangent: null }])(
		"is the same in file, picture and curve, with tangents %o",
		(tangents) => {
			const scene = new Scene(new NullEngine());
			// The arrays in the record don't tell a vector of three from a colour; the present
			// value of the property does.
			const node = Object.assign(new TransformNode("node", scene), { id: "node", metadata: { value: present } });
			const half = (frame: number, value: unknown) => ({ frame, value, ...tangents });
			const track = {
				node: "node",
				propertyPath: "metadata.value",
				animationGroupWeight: [],
				soundVolume: [],
				keyFrameAnimations: [
					{ type: "key", ...half(0, first) },
					{ type: "cut", key1: half(30, before), key2: half(30, after) },
					{ type: "key", ...half(90, last) },
				],
			};
			const record = { name: "Film", framesPerSecond: 60, outputFramesPerSecond: 60, tracks: [track] };
			const document = readCinematic(record, scene, { getSound: () => null, tell: (fault) => expect.fail(fault) });
			document.unread.stored.clear(); // as after an edit
			// Passing through JSON leaves just what a file can hold, so undefined properties don't
			// count as a difference.
			expect(JSON.parse(JSON.stringify(serializeCinematic(document)))).toEqual(record);

			const keys = document.cinematic.tracks[0]!.keyFrameAnimations!;
			const group = generateCinematicAnimationGroup(document.cinematic, scene);
			// Returns the frame with the value, so that the result can be given to
			// `getEditableProperties` like a key.
			const show = (frame: number) => {
				group.goToFrame(frame);
				return { frame, value: (node.metadata as PlainRecord).value };
			};
			const shown = [0, 30, 90].map((frame) => {
				const { value } = show(frame);
				return value.asArray?.() ?? value;
			});
			// At frame 30 the second half of the cut is expected: the number shows 50 there, not
			// -3.
			for (const [index, value] of [first, after, last].flat().entries()) {
				expect(shown.flat()[index]).toBeCloseTo(value as number, 5);
			}
			// These frames lie between keys. Blending two rotation matrices number by number would
			// give determinants below 1.
			if (present instanceof Matrix) {
				expect([10, 20, 60].map((frame) => show(frame).value.determinant())).toEqual([1, 1, 1].map((one) => expect.closeTo(one, 4)));
			}

			// Picks halves as the curves pane does: the last where a curve leaves, the first where
			// it arrives.
			const endOf = (key: CinematicValueKey, side: "inTangent" | "outTangent", channel: number): End => {
				const half = getCinematicValues(key).at(side === "outTangent" ? -1 : 0)!;
				return { key, half, value: getEditableProperties(half, "value")[channel]!, tangent: getEditableProperties(half, side)[channel] };
			};
			expect(getEditableProperties(getCinematicValues(keys[0]!)[0]!, "value")).toHaveLength(channels);
			for (let channel = 0; channel < channels; channel++) {
				for (const [index, key] of keys.slice(0, -1).entries()) {
					// A scale of 1 keeps the curve in value units, comparable with what is played.
					const { p0, c1, c2, p1 } = getSegment(endOf(key, "outTangent", channel), endOf(keys[index + 1]!, "inTangent", channel), 1);
					for (const t of [0.1, 0.25, 0.5, 0.8]) {
						// The cubic Bézier formula for one axis. With control points at thirds of
						// the time, x grows evenly: t 0.25 between frames 30 and 90 is frame 45.
						const at = (axis: "x" | "y") =>
							(1 - t) ** 3 * p0[axis] + 3 * (1 - t) ** 2 * t * c1[axis] + 3 * (1 - t) * t ** 2 * c2[axis] + t ** 3 * p1[axis];
						const played = getEditableProperties(show(at("x")), "value")[channel]!;
						expect(getEditablePropertyValue(played)).toBeCloseTo(at("y"), 4);
					}
				}
			}
		},
	);
});
