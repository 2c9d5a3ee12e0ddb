// Materials: their inspector, a value that is dragged, materials with shaders of their own, and decals.
import { withBuiltPage } from "./application/with-built-page.mjs";

/**
 * Raw measurements are printed only when KORVALE_BENCH_DETAILS is set; otherwise only the ratios
 * given to `report` are seen.
 */
const say = (details) => process.env.KORVALE_BENCH_DETAILS && console.log(details);

/** Milliseconds from frame to frame while `act` goes on, and those for which the main thread works. */
async function measureFrames(page, session, act) {
	// Both values are running totals since the page began, so only the difference of two reads
	// means something. TaskDuration comes in seconds, hence the factor of 1000.
	const read = async () => ({
		time: (await session.send("Performance.getMetrics")).metrics.find(({ name }) => name === "TaskDuration").value * 1000,
		frames: await page.evaluate(() => window.countFrames()),
	});
	const before = await read();
	const start = performance.now();
	while (performance.now() < start + 2000) {
		await act();
	}
	// The last `act` can overrun the 2,000 ms, so the elapsed time is taken anew. With 120 frames
	// in 2,040 ms, `picture` is 17.
	const after = await read();
	const elapsed = performance.now() - start;
	const frames = after.frames - before.frames;
	return { picture: elapsed / frames, work: (after.time - before.time) / frames };
}

async function compareDrags(page, report) {
	// This must come first: `countFrames`, which each measurement reads, is put on the window at
	// the end of `showDraggable`.
	await page.evaluate(() => window.showDraggable());
	const session = await page.context().newCDPSession(page);
	// With thread ticks, the time in which the main thread merely waits doesn't count as work.
	await session.send("Performance.enable", { timeDomain: "threadTicks" });
	const wait = () => new Promise((resolve) => setTimeout(resolve, 8));
	// As the browser tells of a hand's moves: the driver's own mouse runs scripts in the page with each, and is slower.
	const point = (type, x, y) => session.send("Input.dispatchMouseEvent", { type, x, y, button: "left", buttons: 1, clickCount: 1 });
	const roughness = page.getByRole("switch", { name: "Roughness", exact: true });
	// A click of the driver's would leave listeners in the page that run with each move.
	await roughness.evaluate((element) => element.click());
	for (const [name, field] of [
		["roughness", roughness.locator("xpath=following::input[1]")],
		["colour", page.getByLabel("Albedo r", { exact: true })],
	]) {
		await field.scrollIntoViewIfNeeded();
		const before = await field.inputValue();
		const { x, y, width, height } = await field.boundingBox();
		const times = { untouched: [], dragged: [] };
		for (let round = 0; round < 5; round++) {
			// Both states are measured in every round, so that a machine that slows down in the
			// meantime affects both alike.
			times.untouched.push(await measureFrames(page, session, wait));
			await page.mouse.move(x + width / 2, y + height / 2);
			await point("mousePressed", x + width / 2, y + height / 2);
			let move = 0;
			times.dragged.push(
				await measureFrames(page, session, async () => {
					// The pointer swings 30 pixels to either side of the field's middle, and about
					// 63 moves make one full swing.
					await point("mouseMoved", x + width / 2 + 30 * Math.sin(move++ / 10), y + height / 2);
					await wait();
				}),
			);
			await point("mouseReleased", x + width / 2, y + height / 2);
		}
		// A drag that never reached the field would measure like an untouched page and pass, so
		// the value has to differ at the end.
		if ((await field.inputValue()) === before) {
			throw new Error(`The ${name} was not dragged.`);
		}
		say({ name, ...times });
		// Of the five rounds the quickest counts, being the one least disturbed by other things.
		const least = (frames, what) => Math.min(...frames.map((frame) => frame[what]));
		const compare = (what) => least(times.dragged, what) / least(times.untouched, what);
		report(`a frame while a ${name} is dragged, against an untouched one`, compare("picture"), 1.5);
		report(`the page's own work for a frame while a ${name} is dragged, against an untouched one`, compare("work"), 2);
	}
}

export default async function benchMaterials(report) {
	await withBuiltPage("materials", { width: 900, height: 800 }, async (page) => {
		page.on("console", (message) => say(message.text()));
		page.on("pageerror", (error) => say(error.stack));
		// The page sets its four functions in one assignment, so once this one is there, the
		// others are too.
		await page.waitForFunction(() => window.paintDecals);
		const { inspector, plain, inputs } = await page.evaluate(() => window.measureInspector(20));
		say({ inspector, plain, inputs });
		report("inspector of a material with eleven textures, against as many plain inputs", inspector / plain, 4);
		for (const [kind, ratio] of Object.entries(await page.evaluate(() => window.compareMaterials(30)))) {
			report(`1,000 boxes with 20 materials, against standard ones: ${kind}`, ratio, 1.5);
		}
		const { longest, triangles } = await page.evaluate(() => window.paintDecals(60));
		say({ longest, triangles });
		report("longest pause while decals are painted over a million triangles, of 50 ms", longest / 50, 1);
		// This has to stay last: the frame loop that `showDraggable` starts never ends, and would
		// burden the other measurements.
		await compareDrags(page, report);
	});
}
