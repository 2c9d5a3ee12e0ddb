/*
 * Supplies a cinematic with many sorts of tracks, the additions to the scene that it relies on,
 * and a reading of the values that it changes. prepareForCinematic has to run before `harbour` can
 * play in full, since the group "Swell" and the rendering pipeline come from there. readAnimated
 * relies on the same pipeline and returns plain, rounded values, so that results from different
 * places can be compared directly.
 */
import {
	Animation,
	type AnimationGroup,
	type Camera,
	AnimationGroup as Group,
	type PlainRecord,
	type Scene,
	type SpotLight,
	Vector3,
} from "korvale";
import type { EditorWindow } from "../../src/editor/editor-window.ts";
import { defaultPipeline } from "../../src/tools/rendering/edited-effects.ts";

/**
 * Tangents are spread into the key itself, so a key without them has no such properties at all.
 */
const key = (frame: number, value: unknown, tangents: object = {}) => ({ type: "key", frame, value, ...tangents });
/**
 * `more` wins over the defaults: `group(200, { speed: -2, repeatCount: 1 })` still covers frames 0
 * to 60, but with speed -2.
 */
const group = (frame: number, more: object = {}) => ({ type: "group", frame, speed: 1, startFrame: 0, endFrame: 60, ...more });

/** A file for the scene of every kind, after `prepareForFilm`. It moves something of each kind. */
export const harbour = {
	name: "Harbour",
	framesPerSecond: 60,
	outputFramesPerSecond: 60,
	tracks: [
		{
			node: "camera-1",
			propertyPath: "position",
			keyFrameAnimations: [
				key(0, [0, 100, -300], { outTangent: [1, 0, 0] }),
				{ type: "cut", key1: { frame: 150, value: [0, 200, 0] }, key2: { frame: 150, value: [500, 0, 0] } },
				key(300, [0, 0, 0]),
			],
		},
		{
			animationGroup: "Walk/run",
			animationGroups: [group(60), group(200, { speed: -2, repeatCount: 1 })],
			animationGroupWeight: [key(60, 1), key(120, 0.5)],
		},
		{ animationGroup: "Swell", animationGroups: [group(30, { speed: 0.5 })] },
		{ sound: "wind", sounds: [{ type: "sound", frame: 0, speed: 1, startFrame: 0, endFrame: 240 }], soundVolume: [key(0, 1), key(240, 0)] },
		{
			keyFrameEvents: [
				{ type: "event", frame: 100, data: { type: "event", eventName: "my-event" } },
				{ type: "event", frame: 200, data: { type: "set-enabled", value: false, node: "lamp" } },
				{ type: "event", frame: 250, data: { type: "set-enabled", value: true, node: "lamp" } },
			],
		},
		{ node: "torch", propertyPath: "intensity", keyFrameAnimations: [key(0, 0), key(300, 5)] },
		{ node: "sphere", propertyPath: "material.diffuseColor", keyFrameAnimations: [key(0, [1, 0, 0]), key(300, [0, 0, 1])] },
		{
			defaultRenderingPipeline: true,
			propertyPath: "imageProcessing.exposure",
			keyFrameAnimations: [key(100, 1), key(200, 3, { inTangent: 0.01 })],
		},
	],
};

/** Gives the scene of every kind what the cinematic also moves: an effect of the camera that plays in it, and a morph target. */
export function prepareForCinematic(editor: EditorWindow): AnimationGroup {
	const scene = editor.layout.preview.scene!;
	// Set before the pipeline is created: readAnimated looks for it among the effects of this very
	// camera.
	scene.activeCamera = scene.getCameraById("camera-1");
	defaultPipeline.create(editor);
	const swell = new Group("Swell", scene);
	// The keys span frames 0 to 60, the same range that `group` plays by default. The scene must
	// already have a morph target manager with a target.
	const animation = new Animation("influence", "influence", 60, Animation.ANIMATIONTYPE_FLOAT);
	animation.setKeys([
		{ frame: 0, value: 0 },
		{ frame: 60, value: 1 },
	]);
	swell.addTargetedAnimation(animation, scene.morphTargetManagers[0]!.getTarget(0));
	// A mesh that Euler angles rotate otherwise.
	const turn = new Animation("turn", "rotationQuaternion", 60, Animation.ANIMATIONTYPE_QUATERNION);
	// The one number serves twice: 0 gives frame 0 without rotation, 1 gives frame 60 with an
	// angle of 1 about x.
	turn.setKeys([0, 1].map((angle) => ({ frame: 60 * angle, value: new Vector3(angle, 0, 0).toQuaternion() })));
	swell.addTargetedAnimation(turn, scene.getMeshById("sphere-near")!);
	return swell;
}

/**
 * Four decimals absorb small differences in floating-point results: 0.87758 becomes 0.8776. A tiny
 * negative such as -0.00001 rounds to -0, which Object.is tells apart from 0; adding 0 makes it
 * plain 0.
 */
const round = (value: number) => Math.round(value * 10_000) / 10_000 + 0;

/** All that the cinematic moves, but for the sound: in the editor, in a game, in a video. */
export function readAnimated(scene: Scene): PlainRecord {
	const camera = scene.getCameraById("camera-1") as Camera & { position: { asArray(): number[] } };
	// Found by its class name, and undefined as long as the camera has none. The exposure below
	// then throws, so a scene that was not prepared fails here rather than giving a partial
	// record.
	const pipeline = camera.postProcesses.find((effect) => effect.getClassName() === "DefaultRenderingPipeline") as PlainRecord | undefined;
	const box = scene.getMeshById("box")!;
	// The bones of all skeletons in one list, so the one wanted is found by id whichever skeleton
	// holds it. Below, `turned` is null while the mesh has no quaternion, which keeps "not yet
	// animated" distinct from a rotation of zero.
	const bones = scene.skeletons.flatMap((skeleton) => skeleton.bones);
	return {
		camera: camera.position.asArray().map(round),
		box: round(box.rotation.y),
		bone: round(bones.find(({ id }) => id === "bone-tip")!.rotation.z),
		morph: round(scene.morphTargetManagers[0]!.getTarget(0).influence),
		turned: scene.getMeshById("sphere-near")!.rotationQuaternion?.asArray().map(round) ?? null,
		lamp: scene.getLightById("lamp")!.isEnabled(false),
		torch: round((scene.getLightById("torch") as SpotLight).intensity),
		paint: (scene.getMeshById("sphere")!.material as unknown as PlainRecord).diffuseColor.asArray().map(round),
		exposure: round(pipeline!.imageProcessing.exposure),
	};
}
