// What a menu of 200 controls costs its author: a step of a drag against one painting, and the wait for its window against that of a new one.
import { compareOpening } from "./application/compare-opening.mjs";
import { withBuiltPage } from "./application/with-built-page.mjs";

/**
 * Without the comparing function, `toSorted` would order numbers as text, with 10 before 9.
 */
const median = (values) => values.toSorted((a, b) => a - b)[Math.floor(values.length / 2)];

async function benchDragging(report) {
	await withBuiltPage("menus", { width: 1280, height: 720 }, async (page) => {
		await page.waitForFunction(() => window.openMenu);
		await page.evaluate(() => window.openMenu(200));
		// A short run whose result is dropped, so that the measured one meets code that has
		// already run.
		await page.evaluate(() => window.measureDrag(20));
		const { step, painting } = await page.evaluate(() => window.measureDrag(200));
		report("a step of dragging one of 200 controls, in paintings of them", median(step) / median(painting), 1.5);
	});
}

function makeMenu(count) {
	// The entries lie 5 units apart, so 200 of them reach from -500 to 495.
	const children = Array.from({ length: count }, (_, index) => ({ className: "Text", text: `Entry ${index}`, top: index * 5 - 500 }));
	const root = { className: "Container", name: "root", width: "100%", height: "100%", children };
	return JSON.stringify({ name: "Menu", uniqueId: count, guiType: "fullscreen", content: { root, width: 1920, height: 1080 } });
}

export default async function benchMenus(report) {
	await benchDragging(report);
	// The window counts as ready once its tree shows an item. The menu without entries still has
	// its root.
	const readyAt = (window) => window.getByRole("treeitem");
	// Both files differ only in their entries and id, so the ratio shows what the 200 controls
	// add.
	const ratio = await compareOpening({ ending: "gui", small: makeMenu(0), large: makeMenu(200), readyAt });
	report("until a menu of 200 controls can be edited, in new ones", ratio, 2);
}
