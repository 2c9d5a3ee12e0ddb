/*
 * Checks that reading a cinematic and writing it back loses nothing, whatever the scene lacks.
 * Each test builds its own scene, reads a copy of a record into it, edits the result or the scene,
 * and compares what is serialized. The comparisons of JSON strings also cover the order of fields,
 * which an equality of objects would let pass.
 */
import { AnimationGroup, MeshBuilder, NullEngine, Scene, StandardMaterial, TransformNode } from "korvale";
import { expect, test } from "vitest";
import { findMissing, readCinematic, serializeCinematic } from "./document.ts";

/**
 * One track for each way of referring to the scene: a group by name, a node with a property, and
 * an event that holds a node.
 */
const record = {
	name: "Film",
	framesPerSecond: 60,
	outputFramesPerSecond: 30,
	tracks: [
		{
			animationGroups: [{ type: "group", frame: 0, speed: 1, startFrame: 0, endFrame: 20 }],
			animationGroup: "open",
			animationGroupWeight: [],
			soundVolume: [],
		},
		{
			node: "door",
			propertyPath: "position.x",
			animationGroupWeight: [],
			soundVolume: [],
			keyFrameAnimations: [{ type: "key", frame: 0, value: 1 }],
		},
		{
			animationGroupWeight: [],
			soundVolume: [],
			keyFrameEvents: [{ type: "event", frame: 5, data: { type: "set-enabled", value: true, node: "door" } }],
		},
	],
};

const context = { getSound: () => null, tell: () => {} };
/**
 * Tests edit keys in place, so each reads a copy and the shared record stays as the expected
 * value.
 */
const read = (scene: Scene, cinematic: object = record) => readCinematic(structuredClone(cinematic), scene, context);

test("a scene that lacks the objects of a cinematic loses nothing of the file, also when a track is edited there", () => {
	const cinematic = read(new Scene(new NullEngine()));
	expect(JSON.stringify(serializeCinematic(cinematic))).toBe(JSON.stringify(record));

	// The group's track is read even without its group, so it can be edited. The door's track has
	// no target and is kept only as a record.
	cinematic.cinematic.tracks[0]!.animationGroups![0]!.frame = 7;
	const [edited, ...others] = serializeCinematic(cinematic).tracks;
	expect(edited).toMatchObject({ animationGroup: "open", animationGroups: [{ frame: 7 }] });
	// Neighbours of an edited track are still written as they were read.
	expect(others).toEqual(record.tracks.slice(1));
});

test("the scene of a cinematic has all of its objects, and keys and targets that the user removes are gone", () => {
	const scene = new Scene(new NullEngine());
	new TransformNode("door", scene).id = "door";
	new AnimationGroup("open", scene);
	const cinematic = read(scene);
	expect(cinematic.cinematic.tracks).toHaveLength(3);
	expect(JSON.stringify(serializeCinematic(cinematic))).toBe(JSON.stringify(record));

	// The door exists here, so an empty list means that the user removed the keys. The stored ones
	// must not come back.
	cinematic.cinematic.tracks[1]!.keyFrameAnimations = [];
	cinematic.cinematic.tracks[2]!.keyFrameEvents![0]!.data = undefined;
	const { tracks } = serializeCinematic(cinematic);
	expect(tracks[1].keyFrameAnimations).toEqual([]);
	expect(tracks[2].keyFrameEvents).toEqual([{ type: "event", frame: 5 }]);
});

test("what a newer version has written stays, also in tracks and keys that are edited", () => {
	const scene = new Scene(new NullEngine());
	new TransformNode("door", scene).id = "door";
	const [, animated] = record.tracks;
	// Unknown fields at three levels: the file, a track and a key.
	const stored = {
		...record,
		grading: "warm",
		tracks: [{ ...animated, easing: "soft", keyFrameAnimations: [{ type: "key", frame: 0, value: 1, weight: 2 }] }],
	};
	const cinematic = read(scene, stored);
	Object.assign(cinematic.cinematic, { name: "Trailer" });
	// The edited track no longer equals what was read, so its record is merged: the frame goes
	// from 0 to 7, while easing and weight stay.
	Object.assign(cinematic.cinematic.tracks[0]!.keyFrameAnimations![0]!, { frame: 7 });
	expect(JSON.parse(JSON.stringify(serializeCinematic(cinematic)))).toEqual({
		...stored,
		name: "Trailer",
		tracks: [{ ...stored.tracks[0], keyFrameAnimations: [{ type: "key", frame: 7, value: 1, weight: 2 }] }],
	});
});

test("objects that are added to the scene after the cinematic was opened get their tracks", () => {
	const scene = new Scene(new NullEngine());
	// Stands first in the file, so no track comes before it that could mark its place.
	const turn = { ...record.tracks[1]!, propertyPath: "rotation.y" };
	const fade = { ...record.tracks[1]!, node: "wall", propertyPath: "material.alpha" };
	// Its kind of key is unknown, which keeps this track out even when the door exists.
	const foreign = { ...turn, keyFrameAnimations: [{ type: "wave", frame: 0 }] };
	const whole = { ...record, tracks: [turn, ...record.tracks, fade, foreign] };
	// The wall has no material yet, so the track of its alpha is read, but without keys.
	const wall = Object.assign(MeshBuilder.CreateBox("wall", {}, scene), { id: "wall" });
	const cinematic = read(scene, whole);
	const { tracks } = cinematic.cinematic;
	// These are the tracks of the group, the event and the wall. The three that need the door are
	// left out.
	expect(tracks.map(({ propertyPath }) => propertyPath)).toEqual([undefined, undefined, "material.alpha"]);
	expect(findMissing(cinematic, scene, context)).toBe(false);

	const door = Object.assign(new TransformNode("door", scene), { id: "door" });
	const group = new AnimationGroup("open", scene);
	wall.material = new StandardMaterial("paint", scene);
	// Before anybody has looked, a save keeps the keys.
	expect(JSON.stringify(serializeCinematic(cinematic))).toBe(JSON.stringify(whole));
	expect(findMissing(cinematic, scene, context)).toBe(true);
	// The found tracks are inserted into this same array at their places in the file. Only the
	// last, with the unknown key, stays out.
	expect(tracks.map(({ propertyPath }) => propertyPath)).toEqual(["rotation.y", undefined, "position.x", undefined, "material.alpha"]);
	expect([tracks[1]!.animationGroup, tracks[4]!.keyFrameAnimations]).toEqual([group, [{ type: "key", frame: 0, value: 1 }]]);
	// Until now the event held only the id of the door.
	expect(tracks[3]!.keyFrameEvents![0]!.data).toMatchObject({ node: door });
	expect(JSON.stringify(serializeCinematic(cinematic))).toBe(JSON.stringify(whole));
	// One track is still unread, but the result tells only whether this call has found something.
	expect(findMissing(cinematic, scene, context)).toBe(false);
});
