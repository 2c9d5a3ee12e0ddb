/*
 * Checks which camera reacts to the player as the active camera changes, scripts detach and films
 * run, and which pipeline films and scripts reach. A new scene with two cameras is made before
 * each test; their fake inputs keep the camera names in `reacting` while attached. `look` renders
 * a frame, in which the observer of `giveControls` acts, and returns those names.
 */
import { type Camera, type CameraInput, DefaultRenderingPipeline, FreeCamera, NullEngine, Scene, TransformNode, Vector3 } from "korvale";
import { beforeEach, expect, test } from "vitest";
import { type CinematicTrack, generateCinematicAnimationGroup, parseCinematic } from "../cinematic/index.ts";
import { getDefaultRenderingPipeline, shareEffectsOf } from "../running-effects.ts";
import { giveControls } from "./player-controls.ts";

let scene: Scene;
let player: Camera;
let other: Camera;
/** The cameras that react to the player. */
let reacting: Set<string>;

beforeEach(() => {
	scene = new Scene(new NullEngine());
	// A film of 3 frames at 60 per second lasts 50 ms. With real time, one slow render could end
	// it before it is checked.
	scene.useConstantAnimationDeltaTime = true;
	reacting = new Set();
	const addCamera = (name: string): Camera => {
		const camera = new FreeCamera(name, Vector3.Zero(), scene);
		camera.inputs.add({
			camera,
			getClassName: () => "Listener",
			getSimpleName: () => "listener",
			attachControl: () => void reacting.add(name),
			detachControl: () => void reacting.delete(name),
		} satisfies CameraInput);
		return camera;
	};
	player = addCamera("player");
	other = addCamera("other");
	// `player`, made first, is active by now and attached at once. A test that detaches it before
	// the first frame relies on that.
	giveControls(scene, false);
});

function look(through: Camera | null = scene.activeCamera): string[] {
	scene.activeCamera = through;
	scene.render();
	return [...reacting];
}

const key = (frame: number, value: number) => ({ type: "key" as const, frame, value });

function playFilm(track: CinematicTrack) {
	const tracks = [{ ...track, keyFrameAnimations: [key(0, 1), key(3, 0)] }];
	return generateCinematicAnimationGroup({ name: "Film", framesPerSecond: 60, outputFramesPerSecond: 60, tracks }, scene).start();
}

test("the player controls the camera that is active", () => {
	expect([look(), look(other), look(player)]).toEqual([["player"], ["other"], ["player"]]);
	// A disposed camera isn't asked whether it is attached. The last answer, true, stands, so
	// `other` gets the controls.
	player.dispose();
	expect(look(other)).toEqual(["other"]);
});

test("once a script has detached the camera, the next one isn't controlled either", () => {
	player.detachControl();
	expect([look(), look(other), look(player)]).toEqual([[], [], []]);
	player.attachControl();
	expect(look(other)).toEqual(["other"]);
});

test("a film that moves the camera, or what carries it, has its controls until it ends", () => {
	const crane = new TransformNode("crane", scene);
	player.parent = crane;
	for (const node of [player, crane]) {
		const film = playFilm({ node, propertyPath: "position.x" });
		expect(look()).toEqual([]);
		film.stop();
		expect(look()).toEqual(["player"]);
	}
	// A film of "fov" doesn't move the camera, so the inputs stay attached while it runs.
	playFilm({ node: player, propertyPath: "fov" });
	expect(look()).toEqual(["player"]);
	const film = playFilm({ node: player, propertyPath: "position.x" });
	look();
	// The inputs are already detached by the film, but this also clears `isAttached`, so the end
	// of the film doesn't bring them back.
	player.detachControl();
	film.stop();
	expect(look()).toEqual([]);
});

test("scripts and films find the effects of the camera that is active, or else those that there are", () => {
	const make = (camera: Camera) => new DefaultRenderingPipeline("effects", true, scene, [camera]);
	const late = make(other);
	shareEffectsOf(scene);
	const record = { defaultRenderingPipeline: true, propertyPath: "imageProcessing.exposure", keyFrameAnimations: [key(0, 1), key(3, 0)] };
	const [track] = parseCinematic({ name: "Fade", tracks: [record] }, scene).tracks;
	const film = playFilm(track!);
	expect(getDefaultRenderingPipeline()).toBe(late);
	const early = make(player);
	expect(getDefaultRenderingPipeline()).toBe(early);
	// The target is looked up anew at each start: `early` now goes to 0, and `late` keeps 1.
	film.start();
	film.goToFrame(3);
	expect([early, late].map(({ imageProcessing }) => imageProcessing!.exposure)).toEqual([0, 1]);
	scene.activeCamera = other;
	film.start();
	film.goToFrame(3);
	expect(late.imageProcessing!.exposure).toBe(0);
});
