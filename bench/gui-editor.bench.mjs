// The GUI editor with 200 controls: a step of a drag against one painting, and opening its window against that of a new GUI.
import { compareOpening } from "./application/compare-opening.mjs";
import { withBuiltPage } from "./application/with-built-page.mjs";
import { median } from "./median.mjs";

async function benchDragging(report) {
	await withBuiltPage("gui-editor", { width: 1280, height: 720 }, async (page) => {
		// The page's script sets openGUI when it has run; calling it earlier would fail.
		await page.waitForFunction(() => window.openGUI);
		await page.evaluate(() => window.openGUI(200));
		// A short run whose times are dropped, so that code not yet warmed up doesn't weigh on the
		// measured 200 steps.
		await page.evaluate(() => window.measureDrag(20));
		const { step, painting } = await page.evaluate(() => window.measureDrag(200));
		report("a step of dragging one of 200 controls, in paintings of them", median(step) / median(painting), 1.5);
	});
}

/**
 * Texts stand 5 apart, from -500 to 495 for 200 of them. A count of 0 gives a root without
 * children, which serves as the new GUI.
 */
function makeGUI(count) {
	const children = Array.from({ length: count }, (_, index) => ({ className: "Text", text: `Entry ${index}`, top: index * 5 - 500 }));
	const root = { className: "Container", name: "root", width: "100%", height: "100%", children };
	return JSON.stringify({ name: "Menu", uniqueId: count, guiType: "fullscreen", content: { root, width: 1920, height: 1080 } });
}

export default async function benchGUIEditor(report) {
	await benchDragging(report);
	// An entry in the tree is the sign that the window can be used.
	const readyAt = (window) => window.getByRole("treeitem");
	const ratio = await compareOpening({ ending: "gui", small: makeGUI(0), large: makeGUI(200), readyAt });
	report("until a GUI of 200 controls can be edited, in new ones", ratio, 2);
}
