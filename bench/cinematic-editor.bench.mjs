// The editor of cinematics: what a step of the pointer costs with many tracks, and a video.
import { mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { setTimeout } from "node:timers/promises";
import { buildApplication } from "../scripts/build.mjs";
import { measureWork, openCinematic, openScene, tabOf } from "./application/cinematics.mjs";

/**
 * Holds for the video rendered by the editor and for the frames drawn and encoded alone. The text
 * of the report names 300 itself and has to change along with it.
 */
const videoFrames = 300;

const steps = 40;

/** A pointer that goes to and fro from this position, with the button held. */
async function measureDrag(page, session, { x, y }, [right, down]) {
	const { mouse } = page;
	await mouse.move(x, y);
	await mouse.down();
	// The press, this first small move and the jump to the starting distance come before
	// measureWork, so that the start of the drag isn't counted among the steps.
	await mouse.move(x + 1, y);
	await mouse.move(x + 10 * right, y + 10 * down);
	const work = await measureWork(session, async () => {
		for (let step = 0; step < steps; step++) {
			// The distance grows from 10 to 29 pixels and then starts again: step 19 goes to 29,
			// step 20 back to 10. Forty steps make two such passes.
			const way = 10 + (step % 20);
			await mouse.move(x + way * right, y + way * down);
			// Gives the page time to deal with one step before the next arrives.
			await setTimeout(40);
		}
	});
	// Escape comes while the button is still held. The other way round, the release would end the
	// drag before the key could.
	await page.keyboard.press("Escape");
	await mouse.up();
	await setTimeout(600);
	return work / steps;
}

/**
 * The names in the result become part of the report's texts, and the run with many tracks finds
 * its counterpart in the run with few by them.
 */
async function measureSteps(page, session) {
	const tab = tabOf(page);
	const centerOf = async (target) => {
		const { x, y, width, height } = await target.boundingBox();
		return { x: x + width / 2, y: y + height / 2 };
	};
	const ruler = await tab.getByTestId("ruler").boundingBox();
	const scrub = await measureDrag(page, session, { x: ruler.x + 60, y: ruler.y + 5 }, [1, 0]);
	const key = await measureDrag(
		page,
		session,
		await centerOf(
			tab
				.getByRole("grid")
				.getByRole("button", { name: /, frame 30$/ })
				.first(),
		),
		[1, 0],
	);
	await tab.getByRole("button", { name: "Curves" }).click();
	// The handle is looked for only after its key has been clicked, and the curves only after
	// their view has been opened.
	await tab.getByTestId("curves").getByRole("button", { name: "value, frame 30", exact: true }).click();
	const place = await centerOf(tab.getByRole("button", { name: "Out tangent, frame 30" }).first());
	// Down is -1 here, so the pointer goes 10 to 29 pixels upwards from the middle of the handle.
	const handle = await measureDrag(page, session, place, [0, -1]);
	// Goes back to the view of keys, because the next call starts by dragging a key in the grid.
	await tab.getByRole("button", { name: "Keys" }).click();
	return { scrubbing: scrub, "dragging a key": key, "dragging a handle": handle };
}

/** Runs in the page: seconds for drawing so many frames of a video alone, and for encoding as many. */
async function measureAlone(count) {
	const { scene, engine } = window.benchEditor.layout.preview;
	const size = [engine.getRenderWidth(), engine.getRenderHeight()];
	const canvas = engine.getRenderingCanvas();
	// Reading a single pixel back makes the script wait until the picture has really been drawn.
	// Without it, the loop would mostly time the handing over of commands.
	const pixel = new OffscreenCanvas(1, 1).getContext("2d", { willReadFrequently: true });
	const frames = [];
	let start = performance.now();
	for (let frame = 0; frame < count; frame++) {
		// Moves another of the first ten meshes each time, so the scene must hold at least ten.
		scene.meshes[frame % 10].position.y = frame % 50;
		engine.setSize(1280, 720);
		scene.render();
		engine.renderer.finishView();
		pixel.drawImage(canvas, 0, 0, 1, 1);
		pixel.getImageData(0, 0, 1, 1);
		// Twenty pictures are kept for the encoder, which uses them in turn: frame 20 gets picture
		// 0 again. So encoding is timed without drawing, and 300 large pictures needn't be held at
		// once.
		if (frame < 20) {
			frames.push(new VideoFrame(canvas, { timestamp: 0 }));
		}
		// The canvas has the size of the video only within one frame, and gets its own back before
		// the page has its turn.
		engine.setSize(...size);
		// This is the timer of the browser, since the function runs in the page, where the
		// imported one doesn't exist.
		await new Promise((resolve) => setTimeout(resolve));
	}
	const drawing = performance.now() - start;
	const encoder = new VideoEncoder({ output() {}, error: console.error });
	encoder.configure({ codec: "vp09.00.10.08", width: 1280, height: 720, bitrate: 50_000_000, framerate: 60, latencyMode: "quality" });
	start = performance.now();
	for (let frame = 0; frame < count; frame++) {
		// Gives a kept picture a new time without drawing it again. Timestamps are in
		// microseconds, so frame 60 lies at 1,000,000.
		const videoFrame = new VideoFrame(frames[frame % frames.length], { timestamp: (frame * 1_000_000) / 60 });
		encoder.encode(videoFrame, { keyFrame: frame % 30 === 0 });
		// The encoder keeps its own reference to the data, so this one can be released at once
		// instead of piling up until garbage collection.
		videoFrame.close();
	}
	// encode only queues its work. The time is complete once flush has resolved, when all frames
	// are through.
	await encoder.flush();
	const encoding = performance.now() - start;
	for (const videoFrame of frames) {
		videoFrame.close();
	}
	return { drawing: drawing / 1000, encoding: encoding / 1000 };
}

/** Seconds for which the user waits. The conversion goes on while they work. */
async function measureVideo(page) {
	await tabOf(page).getByRole("menuitem", { name: "Render" }).click();
	await page.getByRole("menuitem", { name: "Render 720p" }).click();
	const dialog = page.getByRole("alertdialog");
	await dialog.getByLabel("End frame").fill(String(videoFrames));
	await dialog.getByLabel("End frame").press("Enter");
	await dialog.getByRole("button", { name: "Render" }).click();
	const overlay = page.getByText("Rendering cinematic...");
	// The overlay must have appeared before the wait for its end; otherwise that wait would
	// succeed at once, before the rendering had begun.
	await overlay.waitFor({ timeout: 20_000 });
	const start = performance.now();
	await overlay.waitFor({ state: "detached", timeout: 200_000 });
	return (performance.now() - start) / 1000;
}

export default async function benchCinematicEditor(report) {
	const build = process.env.KORVALE_BUILD ?? (await buildApplication());
	const folder = mkdtempSync(join(tmpdir(), "korvale-cinematic-"));
	// Declared outside the try, so that the finally block can end the editor, or skip that if
	// openScene failed.
	let editor;
	try {
		editor = await openScene(build, folder, 10);
		const { page } = editor;
		const session = await page.context().newCDPSession(page);
		await session.send("Performance.enable");
		await openCinematic(page, 200);
		// Both runs use the same editor and session, so that the number of tracks is what sets
		// them apart.
		const many = await measureSteps(page, session);
		await openCinematic(page, 5);
		const few = await measureSteps(page, session);
		for (const [name, time] of Object.entries(many)) {
			report(`a step of the pointer while ${name}, 200 tracks against 5`, time / few[name], 2);
		}
		const alone = await page.evaluate(measureAlone, videoFrames);
		const video = await measureVideo(page);
		report("a video of 300 frames, against drawing and encoding as many alone", video / (alone.drawing + alone.encoding), 1.3);
		if (process.env.KORVALE_BENCH_DETAILS) console.log({ few, many, alone, video });
	} finally {
		await editor?.end();
		rmSync(folder, { recursive: true, force: true, maxRetries: 10, retryDelay: 100 });
	}
}
