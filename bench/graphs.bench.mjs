// What a graph of 300 blocks costs its author against a small one: dragging a block, dragging a value, and the wait for its window.
import { compareOpening } from "./application/compare-opening.mjs";
import { withBuiltPage } from "./application/with-built-page.mjs";
import { makeGraph } from "./graphs/make-graph.mjs";

/** Seconds that the page's own thread works while something is done. */
async function measureWork(page, run) {
	const session = await page.context().newCDPSession(page);
	// With threadTicks the durations are processor time of the thread, not time on the clock, so
	// waiting for a frame adds nothing.
	await session.send("Performance.enable", { timeDomain: "threadTicks" });
	const read = async () => (await session.send("Performance.getMetrics")).metrics.find(({ name }) => name === "TaskDuration").value;
	const start = await read();
	await run();
	const time = (await read()) - start;
	await session.detach();
	return time;
}

const steps = 60;

async function measureStep(page, count) {
	await page.evaluate((text) => window.showGraph(text, false), makeGraph(count));
	const { x, y, width } = await page.locator(".react-flow__node").first().boundingBox();
	// Takes hold of the block in the middle, three pixels below its upper edge.
	await page.mouse.move(x + width / 2, y + 3);
	await page.mouse.down();
	const drag = async () => {
		for (let step = 1; step <= steps; step++) {
			await page.mouse.move(x + width / 2 + step * 2, y + 3 + step);
			// Waits for an animation frame after every move, so that moves don't merge and each
			// step is drawn by itself.
			await page.evaluate(() => new Promise(requestAnimationFrame));
		}
	};
	// The first drag only warms up. The button stays down, so the measured one goes over the same
	// 60 steps from the start, without the cost of picking the block up.
	await drag();
	const time = await measureWork(page, drag);
	await page.mouse.up();
	return time;
}

export default async function benchGraphs(report) {
	// As large as the graph is in its window.
	await withBuiltPage("graphs", { width: 800, height: 700 }, async (page) => {
		await page.waitForFunction(() => window.showGraph);
		const small = await measureStep(page, 10);
		report("a step of dragging one of 300 blocks, in steps among 10", (await measureStep(page, 300)) / small, 2.5);

		await page.evaluate((text) => window.showGraph(text, true), makeGraph(30));
		// Thirty frames of dragging go unmeasured, so that one-time work doesn't fall into either
		// reading.
		await page.evaluate(() => window.dragValue(30, true));
		// The same number of frames without a drag is the yardstick: 0.3 s here and 0.36 s with
		// the drag give 1.2.
		const moving = await measureWork(page, () => page.evaluate((steps) => window.dragValue(steps, false), steps));
		// Carried out of the callback through this variable, because measureWork returns only the
		// time.
		let shaders;
		const dragged = await measureWork(page, async () => {
			shaders = await page.evaluate((steps) => window.dragValue(steps, true), steps);
		});
		report("a frame in which a value is dragged, in frames of a material that moves", dragged / moving, 1.5);
		report("shaders built while a value is dragged", shaders, 0);
	});
	// A window counts as ready as soon as a block of the graph shows in it.
	const readyAt = (window) => window.locator(".react-flow__node");
	const ratio = await compareOpening({ ending: "material", small: makeGraph(3), large: makeGraph(300), readyAt });
	report("until a graph of 300 blocks can be edited, in new ones", ratio, 2);
}
