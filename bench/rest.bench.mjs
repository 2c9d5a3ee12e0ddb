// What an open editor costs while nobody touches it, and how long a click waits for the picture of the scene.
import { mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { setTimeout } from "node:timers/promises";
import { chromium } from "playwright-core";
import { buildApplication } from "../scripts/build.mjs";
import { importTypescript } from "../scripts/run-typescript.mjs";
import { openEditor } from "./application/open-editor.mjs";
import { readProcessorTime } from "./application/processor-time.mjs";
import { takeEditor } from "./application/take-editor.mjs";

const seconds = 20;
const clicks = 15;
const median = (values) => values.toSorted((a, b) => a - b)[Math.floor(values.length / 2)];

async function measureRest(processId) {
	const before = readProcessorTime(processId);
	await setTimeout(seconds * 1000);
	return readProcessorTime(processId) - before;
}

/** A page whose frames do nothing, in a browser of its own. */
async function openBarePage() {
	const { findChromium } = await importTypescript("tests/support/chromium.ts");
	const server = await chromium.launchServer({ executablePath: findChromium(), args: ["--disable-gpu", "--window-size=1600,900"] });
	const browser = await chromium.connect(server.wsEndpoint());
	const page = await browser.newPage({ viewport: { width: 1600, height: 900 } });
	await page.evaluate(() => {
		const frame = () => requestAnimationFrame(frame);
		frame();
	});
	const end = async () => {
		await browser.close();
		await server.close();
	};
	return { processId: server.process().pid, end };
}

/** Runs in the page: milliseconds from clicks on rows until the page has shown its next picture. */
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

export default async function benchRest(report) {
	const build = process.env.KORVALE_BUILD ?? (await buildApplication());
	const folder = mkdtempSync(join(tmpdir(), "korvale-rest-"));
	let editor;
	let barePage;
	try {
		const { makeLargeScene } = await importTypescript("tests/support/make-large-scene.ts");
		await makeLargeScene(join(folder, "project"), 5000);
		editor = await openEditor(build, folder);
		const { page, processId } = editor;
		await page.getByRole("button", { name: "Not now" }).click({ timeout: 120_000 });
		await page.getByText("Scene loaded and editor is ready.").waitFor({ state: "attached", timeout: 120_000 });
		barePage = await openBarePage();
		await setTimeout(10_000);
		// Both at once: the same work takes twice the time on a busy machine.
		const [rest, bare] = await Promise.all([processId, barePage.processId].map(measureRest));
		await barePage.end();
		barePage = null;
		const drawn = median(await page.evaluate(measureClicks, clicks));
		await takeEditor(page);
		await page.evaluate(() => window.benchEditor.layout.preview.setRenderScene(false));
		const undrawn = median(await page.evaluate(measureClicks, clicks));
		await editor.end();
		editor = null;
		if (process.env.KORVALE_BENCH_DETAILS) console.log({ rest, bare, drawn, undrawn });
		report("an untouched scene of 5,000 objects, against a page whose frames do nothing", rest / bare, 2);
		report("a click on a row until the page shows it, against the same without drawing", drawn / undrawn, 1.5);
	} finally {
		await barePage?.end();
		await editor?.end();
		rmSync(folder, { recursive: true, force: true, maxRetries: 10, retryDelay: 100 });
	}
}
