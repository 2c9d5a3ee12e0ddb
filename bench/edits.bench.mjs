// How long a typed number and an undo wait for the picture that shows them: in a scene of 5,000 boxes, and in one of 50.
import { mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { setTimeout } from "node:timers/promises";
import { buildApplication } from "../scripts/build.mjs";
import { importTypescript } from "../scripts/run-typescript.mjs";
import { openEditor } from "./application/open-editor.mjs";
import { takeEditor } from "./application/take-editor.mjs";

const rounds = 15;
const median = (values) => values.toSorted((a, b) => a - b)[Math.floor(values.length / 2)];

/** Runs in the page. */
async function measureEdits(rounds) {
	const { renderer } = window.benchEditor.layout.preview.engine;
	const rest = () => new Promise((resolve) => setTimeout(resolve, 600));
	const measure = async (edit) => {
		await rest();
		const { frameCount } = renderer;
		const start = performance.now();
		edit();
		while (renderer.frameCount === frameCount) {
			await new Promise(requestAnimationFrame);
		}
		return performance.now() - start;
	};
	document.querySelectorAll('[role="treeitem"]')[4].dispatchEvent(new MouseEvent("click", { bubbles: true, cancelable: true }));
	await rest();
	const times = { "a typed number": [], "an undo": [] };
	for (let round = 0; round < rounds; round++) {
		const type = () => {
			// The undo draws the inspector anew.
			const position = document.querySelector('[data-testid="inspector"] input[aria-label="Position y"]');
			position.focus();
			position.select();
			position.setRangeText(`${20 + round}`);
			position.dispatchEvent(new InputEvent("input", { bubbles: true }));
			position.blur();
		};
		times["a typed number"].push(await measure(type));
		const undo = new KeyboardEvent("keydown", { key: "z", ctrlKey: true, bubbles: true, cancelable: true });
		times["an undo"].push(await measure(() => document.body.dispatchEvent(undo)));
	}
	return times;
}

export default async function benchEdits(report) {
	const build = process.env.KORVALE_BUILD ?? (await buildApplication());
	const folder = mkdtempSync(join(tmpdir(), "korvale-edits-"));
	let editor;
	try {
		const { makeLargeScene } = await importTypescript("tests/support/make-large-scene.ts");
		const results = [];
		for (const count of [50, 5000]) {
			await makeLargeScene(join(folder, `${count}/project`), count);
			editor = await openEditor(build, join(folder, `${count}`));
			const { page } = editor;
			await page.getByRole("button", { name: "Not now" }).click({ timeout: 120_000 });
			await page.getByText("Scene loaded and editor is ready.").waitFor({ state: "attached", timeout: 120_000 });
			await setTimeout(5000);
			await takeEditor(page);
			results.push(await page.evaluate(measureEdits, rounds));
			await editor.end();
			editor = undefined;
		}
		const [few, many] = results;
		for (const [name, times] of Object.entries(many)) {
			if (process.env.KORVALE_BENCH_DETAILS) console.log({ name, few: median(few[name]), many: median(times) });
			report(`${name} until the picture shows it, 5,000 boxes against 50`, median(times) / median(few[name]), 1.5);
		}
	} finally {
		await editor?.end();
		rmSync(folder, { recursive: true, force: true, maxRetries: 10, retryDelay: 100 });
	}
}
