// What a full inspector costs: 200 value fields against 200 plain inputs of the UI framework, and a number that is dragged.
import { withBuiltPage } from "./application/with-built-page.mjs";
import { median } from "./median.mjs";

async function benchMounting(page, report) {
	const times = await page.evaluate(() => window.measureMounting(40));
	const plain = median(times.plain);
	for (const [kind, values] of Object.entries(times)) {
		if (kind !== "plain") {
			report(`200 fields mount, ${kind}`, median(values) / plain, kind === "texture slots" ? 4 : 3);
		}
	}
}

/** Every move of the pointer must reach the object, and none may hold the page up. */
async function benchDragging(page, report) {
	await page.evaluate(() => window.showDraggable());
	const box = await page.getByLabel("Brightness").boundingBox();
	const moves = 120;
	await page.mouse.move(box.x + 20, box.y + 5);
	await page.mouse.down();
	await page.mouse.move(box.x + 30, box.y + 5);
	const before = await page.evaluate(() => window.startWatching());
	for (let move = 1; move <= moves; move++) {
		await page.mouse.move(box.x + 30 + move, box.y + 5);
	}
	const { events, writes, longest } = await page.evaluate(() => window.readWatch());
	await page.mouse.up();
	report("pointer moves for each write of a dragged number", events / (writes - before.writes), 1);
	report("longest task while dragging, of 50 ms", longest / 50, 1);
}

export default async function benchFields(report) {
	await withBuiltPage("fields", { width: 400, height: 800 }, async (page) => {
		await page.waitForFunction(() => window.measureMounting);
		await benchMounting(page, report);
		await benchDragging(page, report);
	});
}
