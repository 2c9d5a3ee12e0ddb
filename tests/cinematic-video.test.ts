/*
 * Exports short videos from a running editor and checks the files with ffprobe and ffmpeg. The
 * tests share one editor and one cinematic, both opened beforehand, and run in order, so each of
 * the first two gives the viewport its usual size back for the next. startVideo leads an export up
 * to its drawing; a test then waits for the file, or for the dialog to go. Snapshots taken before
 * are compared with the state afterwards. The last test ends by reloading the page.
 */
import { execFileSync } from "node:child_process";
import { chmodSync, existsSync, mkdirSync, readdirSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import sharp, { type Sharp } from "sharp";
import { beforeAll, expect, test } from "vitest";
import { CinematicEditor } from "./support/cinematic-editor.ts";
import { withoutToolbar } from "./support/viewport.ts";

/** With software rendering, a single frame can take many seconds. */
const patience = 300_000;

let cinematic: CinematicEditor;

beforeAll(async () => {
	cinematic = await CinematicEditor.open();
	// The folder's path comes from the open editor, hence the function, and the order here. The
	// tests list the folder before a video is in it.
	mkdirSync(folder());
	const key = (frame: number, x: number) => ({ type: "key", frame, value: [x, 100, 0] });
	// The cut makes x jump from -200 to 100 on frame 4, within the first short video. The key on
	// frame 400 gives the later exports enough to draw for a test to interrupt them.
	await cinematic.openCinematic(
		"Film",
		[
			{
				node: await cinematic.idOf("Sphere"),
				propertyPath: "position",
				keyFrameAnimations: [key(0, -200), { type: "cut", key1: key(4, -200), key2: key(4, 100) }, key(8, 200), key(400, 0)],
			},
		],
		{ outputFramesPerSecond: 30 },
	);
}, 120_000);

/** Far from the project, as most videos. */
const folder = () => join(cinematic.editor.application.folder, "videos");
const pathOf = (name: string) => join(folder(), name);
const listFolder = () => readdirSync(folder()).sort();

/** Up to the moment at which the frames are being drawn. */
async function startVideo(entry: string, to: number, video: string): Promise<void> {
	const { editor, tab } = cinematic;
	await editor.click(tab.getByRole("menuitem", { name: "Render" }), entry);
	await editor.sees(/^Camera: .*the viewport's own/);
	await editor.type("End frame", String(to));
	// The answer to the file dialog is prepared before the click that brings the dialog up, and
	// awaited only after it.
	const asked = editor.application.dialogs.answerNext(video);
	await editor.page.getByRole("alertdialog").getByRole("button", { name: "Render" }).click();
	await asked;
}

/** Of a video: kind of each stream, size, rate and number of frames. */
const probe = (video: string) =>
	execFileSync(
		"ffprobe",
		`-v error -count_frames -show_entries stream=codec_type,width,height,nb_read_frames,r_frame_rate -of csv=p=0 ${video}`.split(" "),
		{ encoding: "utf8" },
	).trim();

/**
 * What an export has to put back: the drawing size, the fixed dimensions, the axis, the scene's
 * time settings and the selection.
 */
const readState = () =>
	cinematic.viewport.editor.evaluate(({ layout: { preview, graph } }) => {
		const engine = preview.engine!;
		const { useConstantAnimationDeltaTime, isStill } = preview.scene!;
		return {
			size: [engine.getRenderWidth(), engine.getRenderHeight(), engine.hardwareScalingLevel],
			fixed: preview.state.fixedDimensions,
			axis: preview.axis!.enabled,
			scene: [useConstantAnimationDeltaTime, isStill],
			selected: graph.getSelectedNodes().map(({ nodeData }) => (nodeData as { name?: string }).name),
		};
	});

/** From its next frame on, the viewport has the size again that the page gives it. */
const awaitUsualSize = () =>
	expect
		.poll(() =>
			cinematic.viewport.editor.evaluate(({ layout: { preview } }) => {
				const { clientWidth } = document.querySelector("[data-testid=preview] canvas")!;
				const { hardwareScalingLevel } = preview.engine!;
				// A drawing has whole pixels, so it may miss the page's width by up to one of
				// them: at level 2, a width of 1001 gives 500 pixels, or 1000.
				return Math.abs(preview.engine!.getRenderWidth() * hardwareScalingLevel - clientWidth) <= hardwareScalingLevel;
			}),
		)
		.toBe(true);

/** An image in a few colours, for a comparison that no single pixel decides. */
const blur = async (image: Sharp) => [...(await image.removeAlpha().resize(64, 36, { fit: "fill" }).toColorspace("srgb").raw().toBuffer())];

test("a video shows the viewport's pictures, without helpers, and leaves nothing but itself", async () => {
	const { editor, viewport } = cinematic;
	await editor.select("Twin");
	// Frame 7 is none of those filmed, so the time read at the end shows that the cursor was put
	// back.
	await cinematic.scrubTo(7);
	const [before, state] = [listFolder(), await readState()];
	const video = pathOf("film.mp4");
	await startVideo("Render 720p", 8, video);
	await expect.poll(() => existsSync(video), { timeout: patience }).toBe(true);
	// Frames 0, 2, 4 and 6 make four pictures; the end frame, 8, isn't one. A second stream would
	// add a line.
	expect(probe(video)).toBe("video,1280,720,30/1,4");
	await expect.poll(listFolder).toEqual([...before, "film.mp4"].sort());
	await expect.poll(readState).toEqual(state);
	expect(await cinematic.time()).toBe(7);

	// Every second frame of the cinematic.
	await viewport.editor.evaluate(({ layout: { preview } }) => {
		preview.setFixedDimensions("720p");
		preview.axis!.stop();
	});
	await editor.select("Scene");
	// Hides what lies beside the canvas in the preview, which the screenshot would show on top of
	// it.
	const style = await editor.page.addStyleTag({ content: "[data-testid=preview] > :not(:has(canvas)) { display: none !important; }" });
	const canvas = editor.page.getByTestId("preview").locator("canvas").first();
	for (const frame of [2, 4, 6]) {
		await cinematic.scrubTo(frame);
		await viewport.drawn(10);
		const shown = sharp(await canvas.screenshot(withoutToolbar));
		const { width = 0, height = 0 } = await shown.metadata();
		// The 16:9 picture is centred in a canvas of any shape. For 1000 by 720 the scale is
		// 0.78125, the part 1000 by 562, and its top 79. Rounding the size down keeps the part
		// within the screenshot.
		const scale = Math.min(width / 1280, height / 720);
		const [innerWidth, innerHeight] = [Math.floor(1280 * scale), Math.floor(720 * scale)];
		const part = {
			left: Math.round((width - innerWidth) / 2),
			top: Math.round((height - innerHeight) / 2),
			width: innerWidth,
			height: innerHeight,
		};
		const filmed = pathOf("frame.png");
		// The filter counts pictures from 0, so frame 6 is picture 3. Its comma is escaped because
		// a bare one would end the filter.
		execFileSync("ffmpeg", ["-v", "error", "-y", "-i", video, "-vf", `select=eq(n\\,${frame / 2})`, "-frames:v", "1", filmed]);
		const [expected, actual] = [await blur(shown.extract(part)), await blur(sharp(filmed))];
		const differences = actual.map((value, index) => Math.abs(value - expected[index]!));
		// The mean difference of 64 × 36 × 3 values, each from 0 to 255.
		expect(differences.reduce((sum, value) => sum + value) / differences.length, `frame ${frame}`).toBeLessThan(3);
		rmSync(filmed);
	}
	await style.evaluate((element) => (element as Element).remove());
	await viewport.editor.evaluate(({ layout: { preview } }) => preview.setFixedDimensions("fit"));
	await awaitUsualSize();
}, 600_000);

test("a large video has its size, even if the viewport is hidden", async () => {
	const { page } = cinematic.editor;
	const hidden = await page.addStyleTag({ content: "[data-testid=preview] { display: none !important; }" });
	const session = await page.context().newCDPSession(page);
	const { windowId } = await session.send("Browser.getWindowForTarget");
	const video = pathOf("large.mp4");
	await startVideo("Render 4K", 2, video);
	// Browsers hold back the animation frames of a minimized window, so the export has to get on
	// without them.
	await session.send("Browser.setWindowBounds", { windowId, bounds: { windowState: "minimized" } });
	await expect.poll(() => existsSync(video), { timeout: patience }).toBe(true);
	await session.send("Browser.setWindowBounds", { windowId, bounds: { windowState: "normal" } });
	// Frames 0 to 2 hold a single picture at 30 per second.
	expect(probe(video)).toBe("video,3840,2160,30/1,1");
	await hidden.evaluate((element) => (element as Element).remove());
	await awaitUsualSize();
}, 600_000);

test("a video that ends early leaves the former file, the folder and the picture as they were, and says why", async () => {
	const { editor, tab } = cinematic;
	const { page } = editor;
	const video = pathOf("kept.mp4");
	writeFileSync(video, "the former video");
	const before = listFolder();
	await cinematic.scrubTo(20);
	const [state, position] = [await readState(), await cinematic.positionOf("Sphere")];
	// The dialog has to be gone first, since the export may still be tidying up while it shows.
	// Folder and viewport are polled, while the file, the sphere and the time must be right at
	// once.
	const isUnchanged = async () => {
		await page.getByRole("alertdialog").waitFor({ state: "detached", timeout: patience });
		await expect.poll(listFolder).toEqual(before);
		expect(readFileSync(video, "utf8")).toBe("the former video");
		await expect.poll(readState).toEqual(state);
		expect([await cinematic.positionOf("Sphere"), await cinematic.time()]).toEqual([position, 20]);
	};

	await startVideo("Render 720p", 400, video);
	await editor.sees("Rendering cinematic...");
	await editor.screenshot("cinematic-rendering");
	// Neither the key that plays a cinematic nor the one that wakes a screen ends the drawing, and no game takes the viewport.
	await editor.keys("Space", "Escape");
	// The state is awaited through its callback, so that play() already finds playing enabled and
	// the refusal comes from the export.
	const isPlaying = await cinematic.viewport.editor.evaluate(async ({ layout: { preview } }) => {
		// As in a project that is trusted.
		await new Promise<void>((resolve) => preview.setState({ playEnabled: true, playDisabledReason: "" }, resolve));
		await preview.play!.play();
		return preview.play!.state.playing;
	});
	expect([isPlaying, await page.getByText("Rendering cinematic...").count()]).toEqual([false, 1]);
	await page.getByRole("alertdialog").getByRole("button", { name: "Cancel" }).click();
	await isUnchanged();

	await page.evaluate(() => {
		// Fails a single call: the replacement puts the real method back before it throws, so the
		// exports after this one can encode.
		const { encode } = VideoEncoder.prototype;
		VideoEncoder.prototype.encode = () => {
			VideoEncoder.prototype.encode = encode;
			throw new Error("no room in the encoder");
		};
	});
	await startVideo("Render 720p", 2, video);
	await editor.sees(/no room in the encoder/);
	await isUnchanged();

	// Two folders below the root, an application takes the system's FFmpeg for the one that it came with.
	await cinematic.viewport.editor.evaluate((editor, path) => {
		editor.path = path;
	}, editor.projectFolder);
	const program = join(editor.application.dialogs.programs, "ffmpeg");
	const standIn = (script: string) => {
		writeFileSync(program, `#!/bin/sh\n${script}\n`);
		chmodSync(program, 0o755);
	};
	// Succeeds when asked for its version, so it counts as present, and fails at any other call
	// with a message that the user has to see.
	standIn(`[ "$1" = -version ] || { echo "No space left on device" >&2; exit 1; }`);
	await startVideo("Render 720p", 2, video);
	await editor.sees(/No space left on device/);
	await isUnchanged();

	// Names the encoder, then hangs at the conversion. With exec, the sleep takes the shell's
	// place, so ending the process leaves no child behind.
	standIn(`case "$*" in *-encoders) echo " libx264 ";; -version) ;; *) exec sleep 60;; esac`);
	await startVideo("Render 720p", 2, video);
	await editor.sees("Converting mp4...");
	await page.getByRole("button", { name: "Cancel" }).click();
	await page.getByText("Converting mp4...").waitFor({ state: "detached" });
	await isUnchanged();

	// Now even the question for the version fails. startVideo would wait for a file dialog, so the
	// menu and the button are used directly.
	standIn("exit 1");
	await editor.click(tab.getByRole("menuitem", { name: "Render" }), "Render 720p");
	await page.getByRole("alertdialog").getByRole("button", { name: "Render" }).click();
	await editor.sees(/FFmpeg, which makes the video, is missing/);
	await page.getByRole("alertdialog").getByRole("button").click();
	rmSync(program);

	await startVideo("Render 1080p", 400, video);
	await editor.sees("Rendering cinematic...");
	// The page and its state are gone after this, so just the folder and the former file are
	// compared.
	await page.reload();
	await expect.poll(listFolder).toEqual(before);
	expect(readFileSync(video, "utf8")).toBe("the former video");
}, 600_000);
