/*
 * Checks the frames that are drawn for a video: their number and spacing, a reset of the GPU in
 * between, and physics in a video that starts late. A small scene is drawn without a real canvas,
 * and the places of its things are noted at each frame taken, so that whole runs can be compared.
 */
import { MeshBuilder, PhysicsMotionType, PhysicsShapeType, startPhysics } from "korvale";
import { expect, test, vi } from "vitest";
import { createSelectingEditor } from "../../../../../tests/support/selecting-editor.ts";
import { createBody } from "../../../../kinds/mesh/body.ts";
import type { Editor } from "../../../main.tsx";
import { CinematicSession } from "../session.ts";
import { drawFrames, untilAborted } from "./draw.ts";

vi.mock("desktop-shell/page", () => import("../../../../../tests/support/file-shell.ts"));
vi.stubGlobal("requestAnimationFrame", (callback: () => void) => setTimeout(callback));

/** While the GPU is reset, canvases are empty. */
const gpu = { isReset: false };
vi.stubGlobal(
	"OffscreenCanvas",
	class {
		/**
		 * A single value stands for the picture: 255 if something was drawn, 0 if it is empty.
		 */
		getContext = () => ({ drawImage() {}, getImageData: () => ({ data: [gpu.isReset ? 0 : 255] }) });
	},
);

test("a render that was cancelled before its first frame leaves no unhandled rejection", async () => {
	// The work has failed already and the signal is aborted, so its error must be caught although
	// only the signal's reason is passed on.
	const work = Promise.reject(new Error("The drawing was given up"));
	await expect(untilAborted(work, AbortSignal.abort("cancelled"))).rejects.toBe("cancelled");
});

/** A box that moves 600 units in a second, and a lamp that goes out between two of the cinematic's frames. */
function openRace() {
	const { editor, scene } = createSelectingEditor();
	const make = (id: string) => Object.assign(MeshBuilder.CreateBox(id, { size: 2 }, scene), { id });
	const [box, lamp] = [make("box"), make("lamp")];
	Object.assign(editor.layout.preview, { setFixedDimensions() {} });
	const session = new CinematicSession(editor as unknown as Editor); // of which it uses the viewport
	session.open();
	// Both tangents are 10 because 600 units in 60 frames are 10 per frame, which makes the curve
	// a straight line.
	const key = (frame: number, value: number) => ({ type: "key", frame, value, inTangent: 10, outTangent: 10 });
	session.take({
		tracks: [
			{ node: "box", propertyPath: "position.x", keyFrameAnimations: [key(0, 0), key(60, 600)] },
			{ keyFrameEvents: [{ type: "event", frame: 30.5, data: { type: "set-enabled", value: false, node: "lamp" } }] },
		],
	});
	const draw = async (rate: number, from = 0, take = () => {}) => {
		const places: number[][] = [];
		await drawFrames(session, scene, {
			...{ from, to: 60, rate, type: "720p", width: 1280, height: 720, signal: new AbortController().signal },
			onProgress() {},
			async take() {
				places.push([box.position.x, box.position.y, Number(lamp.isEnabled())]);
				// Runs after the place was noted, so what a test does here affects the frames that
				// follow.
				take();
			},
		});
		return places;
	};
	return { scene, box, draw };
}

test.each([24, 29.97, 30, 50, 60])("at %d frames a second, things move in equal steps, and no event is left out", async (rate) => {
	const { scene, draw } = openRace();
	const places = await draw(rate);
	// The end frame isn't drawn itself. At 29.97 the last of 30 pictures shows frame 58.06, and
	// another would be past 60.
	expect(places).toHaveLength(Math.ceil(rate));
	for (const [index, [x, , isLit]] of places.entries()) {
		expect(x).toBeCloseTo((600 * index) / rate, 6);
		// At 24 a second, picture 12 shows frame 30 with the lamp on, and picture 13 shows 32.5
		// with it off. The event at 30.5 is on neither.
		expect(isLit).toBe(Number((60 * index) / rate < 30.5));
	}
	expect([scene.useConstantAnimationDeltaTime, scene.shutter]).toEqual([false, 1]);
});

test("a reset of the GPU costs no frame, and none is empty", async () => {
	const { scene, draw } = openRace();
	const renderer = { contextLosses: 0, isLost: false, isBehind: false, render() {}, setSize() {}, finishView() {} };
	scene.getEngine().renderer = renderer as never; // all that is used here
	const expected = await draw(30);
	let count = 0;
	const places = await draw(30, 0, () => {
		if (++count === 10) {
			// For a moment the canvas is empty while the renderer still reports no loss, so its
			// flags alone don't reveal the empty picture.
			gpu.isReset = true;
			// The browser tells it later, and the context takes a moment to come back.
			setTimeout(() => {
				Object.assign(renderer, { contextLosses: 1, isLost: true });
				setTimeout(() => {
					gpu.isReset = renderer.isLost = false;
				}, 20);
			});
		}
	});
	// Makes sure that the reset did take place during the run.
	expect(renderer.contextLosses).toBe(1);
	expect(places).toEqual(expected);
});

test("in a video of the last frames, things have fallen as far as in one of all", async () => {
	const { scene, box, draw } = openRace();
	await startPhysics();
	const stone = MeshBuilder.CreateBox("stone", { size: 2 }, scene);
	createBody(stone, {
		shape: { type: PhysicsShapeType.BOX, density: 1 },
		body: { motionType: PhysicsMotionType.DYNAMIC },
		massProperties: { mass: 1 },
	} as never); // all that a new body has
	// Only the box's place is noted, so it takes over the height of the stone.
	scene.onAfterRenderObservable.add(() => {
		box.position.y = stone.position.y;
	});
	const [all, last] = [await draw(30), await draw(30, 40)];
	// At 30 a second each picture is two frames on, so frame 40 is picture 20 of the whole video.
	expect(last).toEqual(all.slice(20));
	// Two stones that never fell would be equal too.
	expect(last[0]![1]).toBeLessThan(-1);
});
