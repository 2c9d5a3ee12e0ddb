/*
 * Gives findTrackFault a record that must pass and a table of bad ones, most of them the good
 * record with one change.
 */
import { Animation, Vector3 } from "korvale";
import { expect, test } from "vitest";
import { findTrackFault } from "./track-record.ts";

/**
 * The second key has a fraction as its frame, one tangent, and null in place of the other, all of
 * which must pass.
 */
const track = new Animation("position", "position", 60, Animation.ANIMATIONTYPE_VECTOR3, Animation.ANIMATIONLOOPMODE_RELATIVE);
track.setKeys([
	{ frame: 0, value: Vector3.Zero() },
	{ frame: 12.5, value: Vector3.Up(), inTangent: Vector3.Zero(), outTangent: null },
]);
/**
 * Taken through text, as it would come from a file.
 */
const record = JSON.parse(JSON.stringify(track.serialize()));

test("a track that was written is taken back", () => {
	expect(findTrackFault(record)).toBeUndefined();
});

/**
 * Changes the second key only, and in a copy, since all cases share the one record.
 */
const withKey = (change: object) => ({ ...record, keys: [record.keys[0], { ...record.keys[1], ...change }] });

test.each([
	["no record", null],
	["a list", [record]],
	["no property", { ...record, targetProperty: undefined }],
	["a way out of the object", { ...record, targetProperty: "metadata.__proto__.x" }],
	["an unknown type", { ...record, dataType: 6 }],
	["a rate of 0", { ...record, framePerSecond: 0 }],
	["no keys", { ...record, keys: null }],
	["a frame that is text", withKey({ frame: "12" })],
	["a frame before the start", withKey({ frame: -1 })],
	["a number where a vector belongs", withKey({ value: 1 })],
	["a vector that is too short", withKey({ value: [1, 2] })],
	["a vector of nothing", withKey({ value: [1, null, 2] })],
	["a tangent of another type", withKey({ inTangent: 0 })],
])("a record with %s is refused", (_, bad) => {
	expect(findTrackFault(bad)).toBeTypeOf("string");
});
