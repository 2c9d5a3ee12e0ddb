import { cpSync, mkdtempSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { buildApplication } from "../../scripts/build.mjs";
import { median } from "../median.mjs";
import { openEditor } from "./open-editor.mjs";

/** Milliseconds from the double click until the window shows what `readyAt` finds, and can paint again. */
async function measureOpening(page, name, readyAt) {
	const start = performance.now();
	const opened = page.context().waitForEvent("page");
	await page.getByRole("option", { name, exact: true }).dblclick();
	const window = await opened;
	await readyAt(window).first().waitFor();
	await window.evaluate(() => new Promise(requestAnimationFrame));
	const time = performance.now() - start;
	await window.close();
	return time;
}

/** How many times as long the window of a large asset takes to open as that of a new one. Both are the texts of files. */
export async function compareOpening({ ending, small, large, readyAt }) {
	const folder = mkdtempSync(join(tmpdir(), "bench-opening-"));
	const build = process.env.KORVALE_BUILD ?? (await buildApplication());
	cpSync("tests/fixtures/empty", join(folder, "project"), { recursive: true });
	writeFileSync(join(folder, `project/new.${ending}`), small);
	writeFileSync(join(folder, `project/large.${ending}`), large);
	const { page, end } = await openEditor(build, folder);
	try {
		await page.getByRole("button", { name: "Not now" }).click();
		const times = { new: [], large: [] };
		for (let round = -1; round < 5; round++) {
			for (const [name, values] of Object.entries(times)) {
				const time = await measureOpening(page, `${name}.${ending}`, readyAt);
				if (round >= 0) {
					values.push(time);
				}
			}
		}
		return median(times.large) / median(times.new);
	} finally {
		await end();
		rmSync(folder, { recursive: true, force: true });
	}
}
