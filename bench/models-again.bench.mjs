// What it takes to bring the same models again and again: in copies, dropped anew, and in new versions.
import { chmodSync, cpSync, mkdirSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { setTimeout } from "node:timers/promises";
import { buildApplication } from "../scripts/build.mjs";
import { importTypescript } from "../scripts/run-typescript.mjs";
import { openEditor } from "./application/open-editor.mjs";
import { median } from "./median.mjs";
import { makeLargeGlb } from "./models/large-glb.mjs";

const imageSize = 2048;
const drops = 20;

async function measureCopies(report, folder) {
	const { saveAndOpenCopies } = await importTypescript("bench/models/copies.ts");
	const times = { 2: [], 3: [] };
	// Two and three maps take turns within a round, and each round has its own folder, so every
	// save is a first one.
	for (let round = 0; round < 3; round++) {
		for (const maps of [2, 3]) {
			times[maps].push(await saveAndOpenCopies(join(folder, `copies ${round}`), maps));
		}
	}
	report("100 copies with three UV maps saved and opened, against two maps", median(times[3]) / median(times[2]), 1.3);
}

/** Bytes of all pages, without what only waits to be collected. */
async function readMemory(page) {
	// Garbage is collected first, then two seconds go by in which the processes can give freed
	// memory back to the system.
	const devtools = await page.context().newCDPSession(page);
	await devtools.send("HeapProfiler.collectGarbage");
	await setTimeout(2000);
	const browser = page.context().browser();
	const session = await browser.newBrowserCDPSession();
	const { processInfo } = await session.send("SystemInfo.getProcessInfo");
	await session.detach();
	const pages = processInfo.filter(({ type }) => type === "renderer");
	// Reads the anonymous resident memory of each renderer process from `/proc`, so this works on
	// Linux only. The kernel gives it in kB: 1,500 becomes 1,536,000 bytes.
	return pages.reduce((sum, { id }) => sum + 1024 * Number(/^RssAnon:\s*(\d+)/m.exec(readFileSync(`/proc/${id}/status`, "utf8"))[1]), 0);
}

/** Seconds for which the page has kept a processor busy: what else runs on the machine must not count. */
async function startClock(page) {
	const devtools = await page.context().newCDPSession(page);
	await devtools.send("Performance.enable", { timeDomain: "threadTicks" });
	const read = async () => (await devtools.send("Performance.getMetrics")).metrics.find(({ name }) => name === "TaskDuration").value;
	// TaskDuration is a running total, so the value at the start is kept and the returned function
	// subtracts it. It can be called more than once.
	const start = await read();
	return async () => (await read()) - start;
}

/** Resolves once all images of the scene have come from the files beside the model. */
async function dropModel(editor, path) {
	await editor.evaluate(async ({ layout: { preview } }, path) => {
		// New textures are added behind those already there, so everything from this index on
		// belongs to the dropped model.
		const before = preview.scene.textures.length;
		await preview.importSceneFile(path, false);
		// A texture that still comes from a buffer counts as not yet there, even if it is ready.
		const isComing = () => preview.scene.textures.slice(before).some((texture) => texture.isFromBuffer() || !texture.isReady());
		// The count is checked as well, because `some` is false for an empty list and the wait
		// would end before the first texture appears. A model without textures would keep this
		// waiting forever.
		while (preview.scene.textures.length === before || isComing()) {
			await new Promise((resolve) => setTimeout(resolve, 20));
		}
	}, path);
}

async function measureApplication(report, build, folder) {
	const { Viewport } = await importTypescript("tests/support/viewport.ts");
	const { makeHouse } = await importTypescript("tests/support/house.ts");
	// The application works on a copy, so the fixture stays unchanged.
	cpSync("tests/fixtures/empty", join(folder, "project"), { recursive: true });
	const [lamp, house] = ["lamp.glb", "house.gltf"].map((name) => join(folder, "project/assets", name));
	writeFileSync(lamp, await makeLargeGlb(1, { imageSize, side: 20 }));
	writeFileSync(house, makeHouse({ parts: 2000 }));
	// Stands in for the system's file dialog.
	const programs = join(folder, "programs");
	mkdirSync(programs);
	// The script answers like a dialog in which the house was picked. Its folder comes first in
	// PATH below, so it is found before an installed `zenity`.
	writeFileSync(join(programs, "zenity"), `#!/bin/sh\necho "${house}"\n`);
	chmodSync(join(programs, "zenity"), 0o755);
	const { page, end } = await openEditor(build, folder, { PATH: `${programs}:${process.env.PATH}`, XDG_CURRENT_DESKTOP: "" });
	try {
		await page.getByRole("button", { name: "Not now" }).click({ timeout: 120_000 });
		const { editor } = await Viewport.of({ page });
		await editor.evaluate(({ layout }) => layout.preview.setRenderScene(false));
		// The first drop comes before the first reading, so that what is loaded only once doesn't
		// count as growth. The loop then adds drops 2 to 20, which are 19.
		await dropModel(editor, lamp);
		const before = await readMemory(page);
		for (let count = 1; count < drops; count++) {
			await dropModel(editor, lamp);
		}
		const growth = (await readMemory(page)) - before;
		// One model's pictures take 4 * 4 * 2048², or 67,108,864 bytes: four pictures with four
		// bytes per pixel. Growth by twice that gives 2, however many drops there were.
		report("a page's growth by 19 more drops of a model with four pictures, in models", growth / (4 * 4 * imageSize ** 2), 2);

		// The lamps are cleared away first. The graph is refreshed at the end so that the house
		// has a row to click.
		await editor.evaluate(async (editor, house) => {
			await editor.layout.preview.reset();
			editor.setState({ enableExperimentalFeatures: true });
			await editor.layout.preview.importSceneFile(house, false);
			editor.layout.graph.refresh();
		}, house);
		await page.getByRole("treeitem", { name: "house.gltf" }).click({ button: "right" });
		// The clock starts with the context menu already open, so only the work after choosing the
		// entry counts.
		const readClock = await startClock(page);
		await page.getByRole("menuitem", { name: "Update Resources..." }).click();
		await page.getByRole("checkbox", { name: "wall 1", exact: true }).waitFor();
		// The clock gives seconds, so the value is already the ratio to one second.
		report('the page\'s work until "Update Resources..." shows 2,000 parts, against a second', await readClock(), 1);
	} finally {
		await end();
	}
}

export default async function benchModelsAgain(report) {
	// A build named in KORVALE_BUILD is used as it is, which spares making one.
	const build = process.env.KORVALE_BUILD ?? (await buildApplication());
	const folder = mkdtempSync(join(tmpdir(), "korvale-models-again-"));
	try {
		await measureCopies(report, folder);
		await measureApplication(report, build, folder);
	} finally {
		rmSync(folder, { recursive: true, force: true, maxRetries: 10, retryDelay: 100 });
	}
}
