// For `music.page.test.ts`: a game that opens with a cinematic, whose music tells by its loudness where it stands.

import { Engine, FreeCamera, getAudioOutput, MeshBuilder, Scene, Sound, Vector3 } from "korvale";
import { startWithFirstFrame } from "../loading/first-frame.ts";
import { type CinematicAnimationGroup, generateCinematicAnimationGroup } from "./index.ts";

/** As long as the music. */
const seconds = 60;

let engine: Engine;
let scene: Scene;
let cinematic: CinematicAnimationGroup;
let starts = 0;

const draw = () => scene.render();
const wait = (milliseconds: number) => new Promise((resolve) => setTimeout(resolve, milliseconds));

export async function openGame(music: string, isSoundAllowed: boolean): Promise<void> {
	const canvas = Object.assign(document.createElement("canvas"), { width: 64, height: 48 });
	document.body.append(canvas);
	engine = new Engine(canvas);
	await engine.initialize();
	scene = new Scene(engine);
	new FreeCamera("camera", new Vector3(0, 0, -4), scene);
	const box = MeshBuilder.CreateBox("box", { size: 1 }, scene);
	const { context } = getAudioOutput(engine)!;
	if (!isSoundAllowed) {
		await context.suspend();
		const { resume } = context;
		// Pages that are driven by a test may always sound.
		context.resume = () => (globalThis.event?.type === "pointerdown" ? resume.call(context) : new Promise(() => {}));
	}
	const { createBufferSource } = context;
	context.createBufferSource = () => {
		starts++;
		return createBufferSource.call(context);
	};
	const sound = await Sound.CreateAsync("music", music, scene);
	const last = seconds * 60;
	const keys = [0, last].map((frame) => ({ type: "key" as const, frame, value: frame, inTangent: 1, outTangent: 1 }));
	const tracks = [
		{ node: box, propertyPath: "metadata.frame", keyFrameAnimations: keys },
		{ sound, sounds: [{ type: "sound" as const, frame: 0, speed: 1, startFrame: 0, endFrame: last }] },
	];
	box.metadata = { frame: 0 };
	cinematic = generateCinematicAnimationGroup({ name: "Opening", framesPerSecond: 60, outputFramesPerSecond: 60, tracks }, scene);
	cinematic.play();
	startWithFirstFrame(scene);
	engine.runRenderLoop(draw);
}

export async function pause(milliseconds: number): Promise<void> {
	cinematic.pause();
	await wait(milliseconds);
	cinematic.play();
}

/** As a hidden page, which gets no frames. */
export async function hide(milliseconds: number): Promise<void> {
	engine.stopRenderLoop();
	await wait(milliseconds);
	engine.runRenderLoop(draw);
}

export function keepBusy(milliseconds: number): void {
	const end = performance.now() + milliseconds;
	while (performance.now() < end) {
		// nothing else happens in the page
	}
}

/** How often music has begun, at its start or within it. */
export const countStarts = () => starts;

export const getCinematicTime = () => scene.getMeshByName("box")!.metadata!.frame / 60;

/** Whether the music stays within 50 ms of the cinematic for some frames. */
export async function isInStep(): Promise<boolean> {
	const { hear } = window as unknown as { hear(): readonly number[] };
	const { sampleRate } = getAudioOutput(engine)!.context;
	for (let frame = 0; frame < 10; frame++) {
		await new Promise((resolve) => scene.onBeforeRenderObservable.addOnce(() => resolve(null)));
		const cinematic = getCinematicTime() + (performance.now() - engine.frameStart) / 1000;
		// An average of the last 2048 samples.
		const music = hear()[0]! * seconds + 1024 / sampleRate;
		if (cinematic < 0.1 || Math.abs(cinematic - music) > 0.05) {
			return false;
		}
	}
	return true;
}
