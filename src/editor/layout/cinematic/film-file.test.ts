/*
 * Checks that a film read by readFilm and written by serializeCinematic gives the same JSON, both
 * in an empty scene and in one that has the objects it names. Both tests start from one shared
 * record, cloned for each read, and then edit the parsed tracks to see what is written anew.
 */
import { AnimationGroup, NullEngine, Scene, TransformNode } from "korvale";
import { expect, test } from "vitest";
import { readFilm, serializeCinematic } from "./film-file.ts";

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

const read = (scene: Scene) => readFilm(structuredClone(record), scene, { getSound: () => null, tell: () => {} });

test("a scene that lacks what a film is about loses nothing of the file, also when a track is edited there", () => {
	const film = read(new Scene(new NullEngine()));
	expect(JSON.stringify(serializeCinematic(film))).toBe(JSON.stringify(record));

	// The track was read although its group isn't in the scene, so its keys can be edited. The new
	// frame makes it differ from what was noted at reading, so it is serialized again, with "open"
	// taken from the stored record.
	film.cinematic.tracks[0]!.animationGroups![0]!.frame = 7;
	const [edited, ...others] = serializeCinematic(film).tracks;
	expect(edited).toMatchObject({ animationGroup: "open", animationGroups: [{ frame: 7 }] });
	expect(others).toEqual(record.tracks.slice(1));
});

test("the scene of a film finds all of it, and what the user takes out of it is gone", () => {
	const scene = new Scene(new NullEngine());
	new TransformNode("door", scene).id = "door";
	new AnimationGroup("open", scene);
	const film = read(scene);
	expect(film.cinematic.tracks).toHaveLength(3);
	expect(JSON.stringify(serializeCinematic(film))).toBe(JSON.stringify(record));

	film.cinematic.tracks[1]!.keyFrameAnimations = [];
	// Without data, only the type and the frame of the event are left to write.
	film.cinematic.tracks[2]!.keyFrameEvents![0]!.data = undefined;
	const { tracks } = serializeCinematic(film);
	expect(tracks[1].keyFrameAnimations).toEqual([]);
	expect(tracks[2].keyFrameEvents).toEqual([{ type: "event", frame: 5 }]);
});
