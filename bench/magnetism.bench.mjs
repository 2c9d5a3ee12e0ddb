// What magnetism adds to a frame while a mesh is dragged among many others.
import { mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { setTimeout } from "node:timers/promises";
import { buildApplication } from "../scripts/build.mjs";
import { importTypescript } from "../scripts/run-typescript.mjs";
import { openEditor } from "./application/open-editor.mjs";
import { median } from "./median.mjs";

/** Runs in the page: the mean time of a frame until it is called again. */
function countFrames({ layout: { preview } }) {
	// The first call starts counting and gives 0; the second stops and gives the mean, such as 990
	// ms / 60 frames = 16.5. The counter lies on globalThis because the two calls come from
	// separate evaluations and share nothing else. Calls must therefore come in pairs.
	const counter = globalThis.countedFrames;
	if (counter) {
		preview.engine.onEndFrameObservable.remove(counter.observer);
		globalThis.countedFrames = undefined;
		return (performance.now() - counter.start) / counter.count;
	}
	const next = { start: performance.now(), count: 0, observer: null };
	next.observer = preview.engine.onEndFrameObservable.add(() => next.count++);
	globalThis.countedFrames = next;
	return 0;
}

export default async function benchMagnetism(report) {
	const build = process.env.KORVALE_BUILD ?? (await buildApplication());
	const folder = mkdtempSync(join(tmpdir(), "korvale-magnetism-"));
	// Declared outside the try block, so that the end can close it, or skip it if opening failed.
	let editor;
	try {
		const [{ Viewport }, { makeLargeScene }] = await Promise.all(
			["tests/support/viewport.ts", "tests/support/make-large-scene.ts"].map(importTypescript),
		);
		await makeLargeScene(join(folder, "project"), 10_000);
		editor = await openEditor(build, folder);
		const { page } = editor;
		await page.getByRole("button", { name: "Not now" }).click({ timeout: 120_000 });
		// It is enough that the message is in the document, visible or not.
		await page.getByText("Scene loaded and editor is ready.").waitFor({ state: "attached", timeout: 120_000 });
		const viewport = await Viewport.of({ page });
		// The box must be selected before the gizmo has something to hold on to.
		await page.getByRole("treeitem", { name: "Box 0", exact: true }).click();
		await page.getByRole("radio", { name: "Toggle position gizmo" }).click();
		await page.keyboard.press("f");
		// Lets the view come to rest, since the handle's place on the page is read next and the
		// mouse must hit it.
		await setTimeout(2000);
		const times = { with: [], without: [] };
		for (let round = -1; round < 5; round++) {
			for (const [kind, list] of Object.entries(times)) {
				// Looked up anew before each drag, as the mouse needs the handle's present place.
				const { center } = await viewport.handle("xGizmo");
				const { x, y } = await viewport.toPage(center);
				await page.mouse.move(x, y);
				await page.mouse.down();
				// Shift goes down after the mouse button, so both kinds of drag begin with the
				// same press on the handle and differ only from then on.
				if (kind === "with") {
					await page.keyboard.down("Shift");
				}
				// Starts the counter once the drag is under way; the call after the steps ends it
				// before the mouse is released.
				await viewport.editor.evaluate(countFrames);
				for (let step = 0; step < 60; step++) {
					// A swing of up to 100 pixels to both sides. The last step is at 59 / 9 =
					// 6.56, a little more than one full turn of 6.28.
					await page.mouse.move(x + Math.sin(step / 9) * 100, y);
				}
				const time = await viewport.editor.evaluate(countFrames);
				await page.mouse.up();
				await page.keyboard.up("Shift");
				// Takes the move back, so that the next drag starts from the same place.
				await page.keyboard.press("Control+Z");
				await setTimeout(300);
				// The first pass of both kinds warms up and is dropped; five times each remain.
				if (round >= 0) {
					list.push(time);
				}
			}
		}
		if (process.env.KORVALE_BENCH_DETAILS) console.log(times);
		report("a frame of a drag with Shift among 10,000 meshes, against one without", median(times.with) / median(times.without), 1.2);
	} finally {
		await editor?.end();
		rmSync(folder, { recursive: true, force: true, maxRetries: 10, retryDelay: 100 });
	}
}
