// The editor of films: what a step of the pointer costs with many tracks, a new key in a large scene, and a video.
import { chmodSync, mkdirSync, mkdtempSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { setTimeout } from "node:timers/promises";
import { buildApplication } from "../scripts/build.mjs";
import { importTypescript } from "../scripts/run-typescript.mjs";
import { openEditor } from "./application/open-editor.mjs";
import { takeEditor } from "./application/take-editor.mjs";

const median = (values) => values.toSorted((a, b) => a - b)[Math.floor(values.length / 2)];
/**
 * Nine paths, from position.x to scaling.z. Over ten objects, track 23 animates position.z of the
 * fourth. That makes 90 different pairs, so a film of 200 tracks repeats them from track 90 on.
 */
const parts = ["position", "rotation", "scaling"].flatMap((name) => ["x", "y", "z"].map((axis) => `${name}.${axis}`));
const videoFrames = 300;
/**
 * Keys lie six frames apart from 0, so the 51st is at frame 300, the end of the video. Change this
 * count, that distance and videoFrames together.
 */
const keysOfTrack = 51;

/** Tracks of 51 keys each, up to the last frame of the video, which take turns on the first objects of the scene. */
const makeFilm = (ids, tracks) => ({
	name: "Film",
	framesPerSecond: 60,
	outputFramesPerSecond: 60,
	tracks: Array.from({ length: tracks }, (_, track) => ({
		node: ids[track % ids.length],
		propertyPath: parts[Math.floor(track / ids.length) % parts.length],
		keyFrameAnimations: Array.from({ length: keysOfTrack }, (_, key) => ({
			type: "key",
			frame: key * 6,
			value: 1 + (key % 2),
			inTangent: 0,
			outTangent: 0,
		})),
	})),
});

async function openScene(build, folder, count) {
	const { makeLargeScene } = await importTypescript("tests/support/make-large-scene.ts");
	await makeLargeScene(join(folder, "project"), count);
	const programs = join(folder, "programs");
	mkdirSync(programs);
	// The dialog that asks for the place of a video.
	writeFileSync(join(programs, "zenity"), `#!/bin/sh\necho "${folder}/film.mp4"\n`);
	// The script must be executable and its folder first in PATH, so that the editor finds this
	// answer to its dialog before any real zenity.
	chmodSync(join(programs, "zenity"), 0o755);
	const editor = await openEditor(build, folder, { PATH: `${programs}:${process.env.PATH}`, XDG_CURRENT_DESKTOP: "" });
	const { page } = editor;
	await page.getByRole("button", { name: "Not now" }).click({ timeout: 120_000 });
	await page.getByText("Scene loaded and editor is ready.").waitFor({ state: "attached", timeout: 120_000 });
	await takeEditor(page);
	// Needs takeEditor before it, which makes the editor reachable from the page. The films name
	// their nodes by id, so they can be written only once the scene is open.
	const ids = await page.evaluate(() => window.benchEditor.layout.preview.scene.meshes.slice(0, 10).map(({ id }) => id));
	// Both films are on disk before the assets folder is opened, where openFilm later looks them
	// up by name.
	for (const tracks of [5, 200]) {
		writeFileSync(join(folder, `project/assets/${tracks}.cinematic`), JSON.stringify(makeFilm(ids, tracks)));
	}
	await page.locator(".flexlayout__tab_button").filter({ hasText: "Assets Browser" }).click();
	await page.getByTestId("assets-browser").getByRole("option", { name: "assets", exact: true }).dblclick();
	return editor;
}

/**
 * Only a visible tab counts, so a film that lies hidden behind another tab isn't measured by
 * mistake.
 */
const tabOf = (page) => page.getByTestId("cinematic").filter({ visible: true });

async function openFilm(page, tracks) {
	// Closes the film that an earlier call opened, so that tabOf doesn't find it in place of the
	// new one.
	for (const button of await page.locator(".flexlayout__tab_button").filter({ hasText: "Cinematic Editor" }).all()) {
		await button.getByTitle("Close").click();
	}
	await page.locator(".flexlayout__tab_button").filter({ hasText: "Assets Browser" }).click();
	await page
		.getByTestId("assets-browser")
		.getByRole("option", { name: `${tracks}.cinematic`, exact: true })
		.dblclick();
	await tabOf(page).getByRole("row").first().waitFor();
	// Lets the work of opening settle, or it would be counted in the measurement that follows.
	await setTimeout(1500);
}

/** Seconds that the page's thread works meanwhile, until all has come to rest. */
async function measureWork(session, run) {
	// TaskDuration is a running total in seconds, so only the difference of two readings says
	// something. The session must have sent Performance.enable before.
	const read = async () => (await session.send("Performance.getMetrics")).metrics.find(({ name }) => name === "TaskDuration").value;
	const before = await read();
	await run();
	return (await read()) - before;
}

const steps = 40;

/** A pointer that goes to and fro from this place, with the button held. */
async function measureDrag(page, session, { x, y }, [right, down]) {
	const { mouse } = page;
	await mouse.move(x, y);
	await mouse.down();
	await mouse.move(x + 1, y);
	// The drag is already under way, ten pixels out, when measuring begins, so what it costs to
	// start one isn't part of a step.
	await mouse.move(x + 10 * right, y + 10 * down);
	const work = await measureWork(session, async () => {
		for (let step = 0; step < steps; step++) {
			// The distance grows from 10 to 29 pixels and then falls back to 10, twice in 40
			// steps, so the pointer moves at every step but the first and stays near its start.
			const way = 10 + (step % 20);
			await mouse.move(x + way * right, y + way * down);
			await setTimeout(40);
		}
	});
	// Escape is pressed while the button is still held, so it reaches the drag itself and not the
	// page after it.
	await page.keyboard.press("Escape");
	await mouse.up();
	await setTimeout(600);
	return work / steps;
}

async function measureSteps(page, session) {
	const tab = tabOf(page);
	const centerOf = async (target) => {
		const { x, y, width, height } = await target.boundingBox();
		return { x: x + width / 2, y: y + height / 2 };
	};
	const ruler = await tab.getByTestId("ruler").boundingBox();
	const scrub = await measureDrag(page, session, { x: ruler.x + 60, y: ruler.y + 5 }, [1, 0]);
	// Every track has a key at frame 30, its sixth, so the same place is dragged in both films.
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
	// The key is selected first, and only then is its tangent handle looked for in the curves.
	await tab.getByTestId("curves").getByRole("button", { name: "value, frame 30", exact: true }).click();
	const place = await centerOf(tab.getByRole("button", { name: "Out tangent, frame 30" }).first());
	const handle = await measureDrag(page, session, place, [0, -1]);
	await tab.getByRole("button", { name: "Keys" }).click();
	// These names tie the two films together: benchFilms looks up each time of the large film
	// under the same name in the small one, and they also appear in the report.
	return { scrubbing: scrub, "dragging a key": key, "dragging a handle": handle };
}

/** A new key at the cursor. What the page does anyway in that time isn't counted. */
async function measureNewKeys(page, session) {
	const times = [];
	const tab = tabOf(page);
	const { x, y } = await tab.getByTestId("ruler").boundingBox();
	for (let round = 0; round < 9; round++) {
		// The ruler click moves the cursor six pixels on in each round, while the menu is opened
		// at the same spot every time.
		await page.mouse.click(x + 31 + round * 6, y + 5);
		await setTimeout(1000);
		await page.mouse.click(x + 33, y + 60, { button: "right" });
		const entry = page.getByRole("menuitem", { name: "Add Key at Tracker Position" });
		await entry.waitFor();
		await setTimeout(500);
		// The menu is open before both readings, so opening it is in neither, and what the page
		// does on its own cancels out.
		const idle = await measureWork(session, () => setTimeout(500));
		const work = await measureWork(session, async () => {
			await entry.click();
			await setTimeout(500);
		});
		times.push(work - idle);
	}
	return median(times);
}

/** Runs in the page: seconds for drawing so many frames of a video alone, and for encoding as many. */
async function measureAlone(count) {
	const { scene, engine } = window.benchEditor.layout.preview;
	// The editor's own size is kept so that it can be put back after each frame.
	const size = [engine.getRenderWidth(), engine.getRenderHeight()];
	const canvas = engine.getRenderingCanvas();
	const pixel = new OffscreenCanvas(1, 1).getContext("2d", { willReadFrequently: true });
	const pictures = [];
	let start = performance.now();
	for (let frame = 0; frame < count; frame++) {
		// Moves one of the first ten meshes in turn, so that successive pictures differ.
		scene.meshes[frame % 10].position.y = frame % 50;
		engine.setSize(1280, 720);
		scene.render();
		engine.drawing.finishView();
		pixel.drawImage(canvas, 0, 0, 1, 1);
		// Reading a pixel back can't finish before the frame is drawn, so the graphics work is
		// counted and not merely queued.
		pixel.getImageData(0, 0, 1, 1);
		// Twenty pictures are enough to encode from in turn. Keeping all 300 at 1280 by 720 and
		// four bytes a pixel would hold about 1.1 GB.
		if (frame < 20) {
			pictures.push(new VideoFrame(canvas, { timestamp: 0 }));
		}
		engine.setSize(...size);
		// Gives the event loop a turn after every frame. This is the page's setTimeout, not the
		// imported one: the function runs in the page and can use nothing from this module.
		await new Promise((resolve) => setTimeout(resolve));
	}
	const drawing = performance.now() - start;
	const encoder = new VideoEncoder({ output() {}, error: console.error });
	encoder.configure({ codec: "vp09.00.10.08", width: 1280, height: 720, bitrate: 50_000_000, framerate: 60, latencyMode: "quality" });
	start = performance.now();
	for (let frame = 0; frame < count; frame++) {
		// Each frame needs its own time, in microseconds, so the stored picture is wrapped anew:
		// frame 60 gets 1,000,000. Only the wrapper is closed after encoding, as the stored one is
		// used again.
		const picture = new VideoFrame(pictures[frame % pictures.length], { timestamp: (frame * 1_000_000) / 60 });
		encoder.encode(picture, { keyFrame: frame % 30 === 0 });
		picture.close();
	}
	// Calls of encode only queue the work. The clock may stop only when the flush has seen all of
	// it through.
	await encoder.flush();
	const encoding = performance.now() - start;
	for (const picture of pictures) {
		picture.close();
	}
	return { drawing: drawing / 1000, encoding: encoding / 1000 };
}

/** Seconds for which the user waits. The conversion goes on while he works. */
async function measureVideo(page) {
	await tabOf(page).getByRole("menuitem", { name: "Render" }).click();
	await page.getByRole("menuitem", { name: "Render 720p" }).click();
	const dialog = page.getByRole("alertdialog");
	await dialog.getByLabel("End frame").fill(String(videoFrames));
	await dialog.getByLabel("End frame").press("Enter");
	await dialog.getByRole("button", { name: "Render" }).click();
	const overlay = page.getByText("Rendering cinematic...");
	await overlay.waitFor({ timeout: 20_000 });
	// The clock starts when the overlay appears, so filling in the dialog isn't counted, and stops
	// when the overlay goes.
	const start = performance.now();
	await overlay.waitFor({ state: "detached", timeout: 200_000 });
	return (performance.now() - start) / 1000;
}

export default async function benchFilms(report) {
	const build = process.env.KORVALE_BUILD ?? (await buildApplication());
	const folder = mkdtempSync(join(tmpdir(), "korvale-films-"));
	let editor;
	try {
		const keys = {};
		for (const count of [10, 10_000]) {
			editor = await openScene(build, join(folder, String(count)), count);
			const { page } = editor;
			const session = await page.context().newCDPSession(page);
			await session.send("Performance.enable");
			if (count === 10) {
				const few = {};
				const many = {};
				// The film of 5 tracks comes last and stays open, so the video further down is
				// rendered from that one.
				for (const [tracks, times] of [
					[200, many],
					[5, few],
				]) {
					await openFilm(page, tracks);
					Object.assign(times, await measureSteps(page, session));
				}
				for (const [name, time] of Object.entries(many)) {
					report(`a step of the pointer while ${name}, 200 tracks against 5`, time / few[name], 2);
				}
				const alone = await page.evaluate(measureAlone, videoFrames);
				const video = await measureVideo(page);
				// With 2 s for drawing, 3 s for encoding and 6 s for the video, the result is 1.2.
				report("a video of 300 frames, against drawing and encoding as many alone", video / (alone.drawing + alone.encoding), 1.3);
				if (process.env.KORVALE_BENCH_DETAILS) console.log({ few, many, alone, video });
			}
			await openFilm(page, 5);
			keys[count] = await measureNewKeys(page, session);
			await editor.end();
			// Cleared so that the finally block doesn't end the same editor twice. It still ends
			// one that a failure has left open.
			editor = undefined;
		}
		if (process.env.KORVALE_BENCH_DETAILS) console.log({ keys });
		report("adding a key in a scene of 10,000 nodes, against one of 10", keys[10_000] / keys[10], 1.3);
	} finally {
		await editor?.end();
		rmSync(folder, { recursive: true, force: true, maxRetries: 10, retryDelay: 100 });
	}
}
