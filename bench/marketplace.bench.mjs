// What an import from the web costs beside the same work in plain Node.js, and whether the editor stays smooth meanwhile.
import { createWriteStream, mkdirSync, mkdtempSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { dirname, join } from "node:path";
import { Readable } from "node:stream";
import { pipeline } from "node:stream/promises";
import sharp from "sharp";
import { openPromise } from "yauzl";
import { buildApplication } from "../scripts/build.mjs";
import { importTypescript } from "../scripts/run-typescript.mjs";
import { openEditor } from "./application/open-editor.mjs";
import { takeEditor } from "./application/take-editor.mjs";
import { findLongest, trace } from "./application/tasks.mjs";
import { median } from "./median.mjs";

const rounds = 3;
/**
 * These parts of the file names tie three places together: the files that the services offer, the
 * plain downloads and the planes that are packed. "nor" stands for rock_nor_2k.jpg.
 */
const maps = ["diff", "nor", "rough", "ao", "disp"];
/**
 * Gives the milliseconds until `run` has settled. Its result is dropped, and its error goes on to
 * the caller.
 */
async function measure(run) {
	const start = performance.now();
	await run();
	return performance.now() - start;
}

/** 4096 × 4096 pixels, about 12 MB. */
async function makeMap() {
	const noise = { type: "gaussian", mean: 128, sigma: 24 };
	// Noise hardly compresses, which gives the file its weight. It is made at half the size and
	// then enlarged to double width and height.
	const small = await sharp({ create: { width: 2048, height: 2048, channels: 3, noise } })
		.png()
		.toBuffer();
	return sharp(small).resize(4096, 4096).jpeg({ quality: 96 }).toBuffer();
}

/** The same transfers and packings, one after the other. */
async function importPlainly(services, folder) {
	// Throws if the folder exists, so each round needs one of its own.
	mkdirSync(folder);
	const pathOf = (name) => join(folder, `${name}.jpg`);
	for (const name of maps) {
		const response = await fetch(`${services.url}/files/rock_${name}_2k.jpg`, { headers: { "User-Agent": "korvale-editor" } });
		// Goes to the disk piece by piece, so a map is never held in memory as a whole here.
		await pipeline(Readable.fromWeb(response.body), createWriteStream(pathOf(name)));
	}
	// The size of one map stands for all in the raw data below, so the five must be equally large.
	const { width, height } = await sharp(pathOf("nor")).metadata();
	// One byte per pixel, without a header: 4096 × 4096 makes 16,777,216 bytes. Both conversions
	// are needed to get a single channel, as `raw` declares.
	const plane = (name) => sharp(pathOf(name)).greyscale().toColourspace("b-w").raw().toBuffer();
	const raw = { width, height, channels: 1 };
	// The height becomes the fourth channel, after the three of the normal map.
	await sharp(pathOf("nor"))
		.joinChannel(await plane("disp"), { raw })
		.png()
		.toFile(join(folder, "relief.png"));
	// Channels in the order of joining: occlusion in red, roughness in green, and zeros in blue.
	await sharp(await plane("ao"), { raw })
		.joinChannel([await plane("rough"), Buffer.alloc(width * height)], { raw })
		.png()
		.toFile(join(folder, "orm.png"));
}

async function openAsset(page) {
	await page.getByRole("button", { name: "Not now" }).click();
	await page.getByText("Marketplace", { exact: true }).first().click();
	// Opens a list by its name and takes the option whose text matches exactly.
	const choose = async (name, option) => {
		await page.getByRole("combobox", { name }).click();
		await page.getByRole("option", { name: option, exact: true }).click();
	};
	await choose("Service", "Poly Haven");
	await page.getByRole("button", { name: "Search filters" }).click();
	await choose("Asset Type", "Textures");
	await page.keyboard.press("Escape");
	await page.getByTestId("marketplace-grid").getByText("Rock Floor").click();
	await choose("Quality", "2K");
}

async function importInEditor(page) {
	await page.getByRole("button", { name: "Import Asset" }).click();
	await page.getByText("Successfully imported Rock Floor").first().waitFor({ timeout: 120_000 });
}

/** Runs in the page: turns the camera, until the second function says how long a frame has taken. */
function prepareFrames() {
	// Expects the editor on the window as benchEditor, so takeEditor has to run before this.
	const { preview } = window.benchEditor.layout;
	window.turn = () => {
		let frames = 0;
		const start = performance.now();
		const observer = preview.engine.onEndFrameObservable.add(() => {
			frames++;
			// The turning camera changes the picture from frame to frame, so the viewport has
			// something to draw during the whole measurement.
			preview.scene.activeCamera.rotation.y += 0.01;
		});
		// Made anew by each turn, with that turn's count and start. It must be called before the
		// next turn, or the earlier observer stays and goes on turning the camera. 120 frames in
		// 2,000 ms give 16.7.
		window.endTurn = () => {
			preview.engine.onEndFrameObservable.remove(observer);
			return (performance.now() - start) / frames;
		};
	};
}

async function benchImport(report, services, folder) {
	const build = process.env.KORVALE_BUILD ?? (await buildApplication());
	mkdirSync(join(folder, "project/assets"), { recursive: true });
	// The least that makes the folder a project to open: a file without plugins.
	writeFileSync(join(folder, "project/project.kvleditor"), '{ "plugins": [] }');
	for (const name of maps) {
		// Stored under the very name that the plain import asks for. Each map is made separately,
		// so no two share their noise.
		services.files.set(`rock_${name}_2k.jpg`, await makeMap());
	}
	const { page, end } = await openEditor(build, folder, services.environment);
	try {
		await openAsset(page);
		await takeEditor(page);
		const times = { own: [], plain: [] };
		for (let round = 0; round < rounds; round++) {
			times.plain.push(await measure(() => importPlainly(services, join(folder, `plain ${round}`))));
			// Removes what the last round imported, outside the clock, so that an import starts
			// without these files.
			rmSync(join(folder, "project/assets/polyhaven"), { recursive: true, force: true });
			times.own.push(await measure(() => importInEditor(page)));
			// The message must be gone before the next round, which would otherwise take the old
			// one for its own success and stop the clock at once.
			await page.getByText("Successfully imported Rock Floor").first().waitFor({ state: "detached" });
		}
		report("five maps of 4k and their material, against the same work in plain Node.js", median(times.own) / median(times.plain), 1.3);

		await page.evaluate(prepareFrames);
		const frames = { rest: [], busy: [] };
		for (let round = 0; round < rounds; round++) {
			await page.evaluate(() => window.turn());
			// Four seconds without an import give the time of a frame at rest, measured in the
			// same round as the busy one.
			await page.waitForTimeout(4000);
			frames.rest.push(await page.evaluate(() => window.endTurn()));
			rmSync(join(folder, "project/assets/polyhaven"), { recursive: true, force: true });
			await page.evaluate(() => window.turn());
			await importInEditor(page);
			frames.busy.push(await page.evaluate(() => window.endTurn()));
			await page.getByText("Successfully imported Rock Floor").first().waitFor({ state: "detached" });
		}
		report("a frame of the viewport meanwhile, against one without an import", median(frames.busy) / median(frames.rest), 1.2);

		rmSync(join(folder, "project/assets/polyhaven"), { recursive: true, force: true });
		// The mark is set before the import and its end read on the same page clock, so
		// findLongest looks at tasks of this span alone.
		const { outcome, events } = await trace(page, async () => {
			const mark = await page.evaluate(() => {
				const { name, startTime } = performance.mark("import");
				return { name, startTime };
			});
			await importInEditor(page);
			return { mark, to: await page.evaluate(() => performance.now()) };
		});
		const { worked } = findLongest(events, outcome.mark, outcome.mark.startTime, outcome.to);
		// A share of 50 ms: a longest task of 40 ms is reported as 0.8.
		report("the page's longest task meanwhile, of 50 ms", worked / 50, 1);
	} finally {
		await end();
	}
}

/** The library alone, with the same files. */
async function unzipPlainly(archive, folder) {
	const list = await openPromise(archive);
	for await (const entry of list.eachEntry()) {
		const path = join(folder, entry.fileName);
		// Entries of one folder come here repeatedly; with `recursive` a folder that exists is no
		// error.
		mkdirSync(dirname(path), { recursive: true });
		await pipeline(await list.openReadStreamPromise(entry), createWriteStream(path));
	}
}

async function benchArchive(report, { makeZip, unzip }, folder) {
	// Bytes take the whole part of a number, so they range from 0 to 63. Six of eight bits are
	// random, and packing can save only about a quarter.
	const noise = Buffer.from(Array.from({ length: 200_000 }, () => Math.random() * 64));
	const archive = join(folder, "archive.zip");
	// A hundred files in each of ten folders: index 123 becomes "part 3/123.bin". They share one
	// buffer of 200,000 bytes.
	writeFileSync(archive, makeZip(Array.from({ length: 1000 }, (_, index) => ({ name: `part ${index % 10}/${index}.bin`, data: noise }))));
	const times = { own: [], plain: [] };
	for (let round = 0; round < rounds; round++) {
		// The keys name both the list of times and the target folder. Both ways unpack the same
		// archive in turn, into a fresh folder.
		for (const [name, run] of Object.entries({ plain: unzipPlainly, own: unzip })) {
			const target = join(folder, `${name} archive ${round}`);
			mkdirSync(target);
			times[name].push(await measure(() => run(archive, target)));
			// Removed after the clock has stopped, so that the rounds don't fill the disk with 200
			// MB each.
			rmSync(target, { recursive: true });
		}
	}
	report("an archive of 1,000 files and 200 MB, against the library alone", median(times.own) / median(times.plain), 1.3);
}

export default async function benchMarketplace(report) {
	const parts = await importTypescript("bench/marketplace/parts.ts");
	const folder = mkdtempSync(join(tmpdir(), "korvale-marketplace-"));
	const services = new parts.Marketplaces();
	// The services must run before the editor is opened, which is given their environment.
	await services.start();
	try {
		await benchArchive(report, parts, folder);
		await benchImport(report, services, folder);
	} finally {
		// Runs after a failure too, so that no server is left behind.
		services.stop();
		rmSync(folder, { recursive: true, force: true, maxRetries: 10, retryDelay: 100 });
	}
}
