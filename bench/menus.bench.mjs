// What a menu of 200 controls costs its author: a step of a drag against one painting, and the wait for its window against that of a new one.
import { cpSync, mkdtempSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { buildApplication } from "../scripts/build.mjs";
import { openEditor } from "./application/open-editor.mjs";
import { withBuiltPage } from "./application/with-built-page.mjs";

const median = (values) => values.toSorted((a, b) => a - b)[Math.floor(values.length / 2)];

async function benchDragging(report) {
	await withBuiltPage("menus", { width: 1280, height: 720 }, async (page) => {
		await page.waitForFunction(() => window.openMenu);
		await page.evaluate(() => window.openMenu(200));
		await page.evaluate(() => window.measureDrag(20));
		const { step, painting } = await page.evaluate(() => window.measureDrag(200));
		report("a step of dragging one of 200 controls, in paintings of them", median(step) / median(painting), 1.5);
	});
}

function makeMenu(count) {
	const children = Array.from({ length: count }, (_, index) => ({ className: "Text", text: `Entry ${index}`, top: index * 5 - 500 }));
	const root = { className: "Container", name: "root", width: "100%", height: "100%", children };
	return JSON.stringify({ name: "Menu", uniqueId: count, guiType: "fullscreen", content: { root, width: 1920, height: 1080 } });
}

/** Milliseconds from the double click until the menu's tree can be clicked. */
async function measureOpening(page, name) {
	const start = performance.now();
	const opened = page.context().waitForEvent("page");
	await page.getByRole("option", { name, exact: true }).dblclick();
	const window = await opened;
	await window.getByRole("treeitem").first().waitFor();
	await window.evaluate(() => new Promise(requestAnimationFrame));
	const time = performance.now() - start;
	await window.close();
	return time;
}

async function benchOpening(report) {
	const folder = mkdtempSync(join(tmpdir(), "bench-menus-"));
	const build = process.env.KORVALE_BUILD ?? (await buildApplication());
	cpSync("tests/fixtures/empty", join(folder, "project"), { recursive: true });
	writeFileSync(join(folder, "project/new.gui"), makeMenu(0));
	writeFileSync(join(folder, "project/large.gui"), makeMenu(200));
	const { page, end } = await openEditor(build, folder);
	try {
		await page.getByRole("button", { name: "Not now" }).click();
		const times = { new: [], large: [] };
		for (let round = -1; round < 5; round++) {
			for (const [name, values] of Object.entries(times)) {
				const time = await measureOpening(page, `${name}.gui`);
				if (round >= 0) {
					values.push(time);
				}
			}
		}
		report("until a menu of 200 controls can be edited, in new ones", median(times.large) / median(times.new), 2);
	} finally {
		await end();
		rmSync(folder, { recursive: true, force: true });
	}
}

export default async function benchMenus(report) {
	await benchDragging(report);
	await benchOpening(report);
}
