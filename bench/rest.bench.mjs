// What an open editor costs while nobody touches it, and how long a press or click waits for the next frame of the scene.
import { mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { setTimeout } from "node:timers/promises";
import { buildApplication } from "../scripts/build.mjs";
import { importTypescript } from "../scripts/run-typescript.mjs";
import { openEditor } from "./application/open-editor.mjs";
import { readProcessorTime } from "./application/processor-time.mjs";
import { takeEditor } from "./application/take-editor.mjs";
import { median } from "./median.mjs";

const seconds = 20;
const clicks = 15;
const presses = 9;
async function measureRest(processId) {
	const before = readProcessorTime(processId);
	await setTimeout(seconds * 1000);
	return readProcessorTime(processId) - before;
}

/** Runs in the page: milliseconds from clicks on rows until the page has shown its next frame. */
async function measureClicks(count) {
	const times = [];
	for (let click = 0; click < count; click++) {
		await new Promise((resolve) => setTimeout(resolve, 500));
		const row = document.querySelectorAll('[role="treeitem"]')[3 + (click % 8)];
		const start = performance.now();
		row.dispatchEvent(new MouseEvent("click", { bubbles: true, cancelable: true }));
		await new Promise(requestAnimationFrame);
		// A message comes once the frame has left the page.
		await new Promise((resolve) => {
			const { port1, port2 } = new MessageChannel();
			port1.onmessage = resolve;
			port2.postMessage(null);
		});
		times.push(performance.now() - start);
	}
	return times;
}

/** Runs in the page: where boxes of the first row stand on it. */
function findBoxes(count) {
	const { canvas, scene } = window.benchEditor.layout.preview;
	const { m } = scene.activeCamera.getTransformationMatrix();
	const { left, top, width, height } = canvas.getBoundingClientRect();
	return Array.from({ length: count }, (_, index) => {
		const { x, y, z } = scene.getMeshByName(`Box ${index + 5}`).position;
		const [right, up, depth] = [0, 1, 3].map((at) => x * m[at] + y * m[at + 4] + z * m[at + 8] + m[at + 12]);
		return { x: left + (right / depth / 2 + 0.5) * width, y: top + (0.5 - up / depth / 2) * height };
	});
}

/** Runs in the page: `benchOutline` tells the milliseconds from the next press on another box until the viewport shows its outline. */
function watchOutline() {
	const { engine, selectionOutlineLayer } = window.benchEditor.layout.preview;
	const [former] = selectionOutlineLayer.selection;
	let start = 0;
	addEventListener("pointerdown", ({ timeStamp }) => (start = timeStamp), { once: true, capture: true });
	window.benchOutline = new Promise((resolve) => {
		engine.views[0].onFrameShown = () => {
			const [outlined] = selectionOutlineLayer.selection;
			if (outlined && outlined !== former) {
				resolve(performance.now() - start);
			}
		};
	});
}

/** After a rest of so many milliseconds with the pointer on the box. */
async function measurePress(page, { x, y }, rest) {
	await page.mouse.move(x, y);
	await setTimeout(rest);
	await page.evaluate(watchOutline);
	await page.mouse.down();
	await page.mouse.up();
	return page.evaluate(() => window.benchOutline);
}

export default async function benchRest(report) {
	const build = process.env.KORVALE_BUILD ?? (await buildApplication());
	const folder = mkdtempSync(join(tmpdir(), "korvale-rest-"));
	let editor;
	try {
		const { makeLargeScene } = await importTypescript("tests/support/make-large-scene.ts");
		await makeLargeScene(join(folder, "project"), 5000, 200);
		editor = await openEditor(build, folder);
		const { page, processId } = editor;
		await page.getByRole("button", { name: "Not now" }).click({ timeout: 120_000 });
		await page.getByText("Scene loaded and editor is ready.").waitFor({ state: "attached", timeout: 120_000 });
		await setTimeout(10_000);
		const rest = await measureRest(processId);
		await takeEditor(page);
		const times = { rested: [], awake: [] };
		for (const box of await page.evaluate(findBoxes, presses * 2)) {
			// By turns, so that a busy moment of the machine hits both.
			const isAwake = times.awake.length < times.rested.length;
			times[isAwake ? "awake" : "rested"].push(await measurePress(page, box, isAwake ? 300 : 5000));
		}
		const [rested, awake] = [times.rested, times.awake].map(median);
		const drawn = median(await page.evaluate(measureClicks, clicks));
		await page.evaluate(() => window.benchEditor.layout.preview.setRenderScene(false));
		const undrawn = median(await page.evaluate(measureClicks, clicks));
		await editor.end();
		editor = null;
		if (process.env.KORVALE_BENCH_DETAILS) console.log({ rest, rested, awake, drawn, undrawn });
		report("an untouched scene of 5,000 boxes and 200 lamps, against a twentieth of one processor", rest / (seconds / 20), 1);
		report("the first press after 5 s of rest until its outline shows, against one soon after another", rested / awake, 1.5);
		report("a click on a row until the page shows it, against the same without drawing", drawn / undrawn, 1.5);
	} finally {
		await editor?.end();
		rmSync(folder, { recursive: true, force: true, maxRetries: 10, retryDelay: 100 });
	}
}
