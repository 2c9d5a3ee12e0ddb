// How long edits wait for the frame that shows them: in a scene of 5,000 boxes and in one of 50, under 200 lamps, and beside a link to
// 10,000 meshes and to 50. And how long a link takes to show that its scene was saved, against the opening of that scene.
import { mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { setTimeout } from "node:timers/promises";
import { buildApplication } from "../scripts/build.mjs";
import { importTypescript } from "../scripts/run-typescript.mjs";
import { openEditor } from "./application/open-editor.mjs";
import { takeEditor } from "./application/take-editor.mjs";
import { median } from "./median.mjs";

const rounds = 15;
/** Runs in the page. */
function preparePage() {
	// Leaves `rest` and `measure` on `window`, where the functions evaluated later find them;
	// these cannot reach this module's scope.
	const { engine } = window.benchEditor.layout.preview;
	// Without this pause, a frame still due from an earlier edit would raise the counter and end
	// the next measurement too soon.
	window.rest = () => new Promise((resolve) => setTimeout(resolve, 600));
	/** Milliseconds until the next frame. */
	window.measure = async (edit) => {
		// Read before the edit, so that even a frame drawn during it counts. An edit that leads to
		// no frame would keep the loop below waiting forever.
		const { frameCount } = engine.renderer;
		const start = performance.now();
		edit();
		while (engine.renderer.frameCount === frameCount) {
			await new Promise(requestAnimationFrame);
		}
		return performance.now() - start;
	};
}

/** Runs in the page. */
async function measureMoves([rounds, row]) {
	const { rest, measure } = window;
	// The click selects the node whose position the inspector then offers; every round below edits
	// this one.
	document.querySelectorAll('[role="treeitem"]')[row].dispatchEvent(new MouseEvent("click", { bubbles: true, cancelable: true }));
	await rest();
	const times = { "a typed number": [], "an undo": [] };
	const { engine, scene } = window.benchEditor.layout.preview;
	const repaints = [];
	for (let round = 0; round < rounds; round++) {
		const type = () => {
			// The undo draws the inspector anew.
			const position = document.querySelector('[data-testid="inspector"] input[aria-label="Position y"]');
			position.focus();
			position.select();
			// Another number each round, 20 in the first and 34 in the fifteenth. The text was
			// selected before, so it is replaced as a whole, and the undo that follows takes the
			// edit back.
			position.setRangeText(`${20 + round}`);
			position.dispatchEvent(new InputEvent("input", { bubbles: true }));
			position.blur();
		};
		await rest();
		times["a typed number"].push(await measure(type));
		/** The same frame without an edit. */
		const repaint = () => {
			// Goes to the mesh directly, past the editor's fields and history, so that what
			// remains is the cost of the frame. A new height each round makes the picture change.
			scene.getMeshByName("Box 2").position.y = round + 1;
			engine.wake();
		};
		const undo = new KeyboardEvent("keydown", { key: "z", ctrlKey: true, bubbles: true, cancelable: true });
		await rest();
		times["an undo"].push(await measure(() => document.body.dispatchEvent(undo)));
		await rest();
		repaints.push(await measure(repaint));
	}
	return { times, repaints };
}

/** Runs in the page, which shows the picker of a colour that most linked meshes have, too. */
async function measureColors(rounds) {
	const { rest, measure } = window;
	const surface = document.querySelector('[aria-label="Color"]');
	// Taken once for all rounds, so the picker must not move meanwhile.
	const { left, top, width, height } = surface.getBoundingClientRect();
	// Flips between two heights: 0.7 - 0.2 = 0.5 in the first round, 0.7 - 0.5 = 0.2 in the
	// second, and so on.
	let y = 0.2;
	// `x` and `y` are shares of the surface: with `left` 100 and `width` 200, an `x` of 0.3
	// becomes 160. `buttons: 1` says that the main button is held.
	const send = (target, Type, name, x) => {
		const place = { clientX: left + x * width, clientY: top + y * height };
		target.dispatchEvent(new Type(name, { bubbles: true, cancelable: true, buttons: 1, ...place }));
	};
	const { engine, scene } = window.benchEditor.layout.preview;
	// Several materials may bear this name; the last in the scene's list is the one that gets
	// repainted.
	const linked = scene.materials.findLast(({ name }) => name === "Shared");
	const times = { drags: [], ends: [], repaints: [] };
	for (let round = 0; round < rounds; round++) {
		await rest();
		// The same colour once more would give no frame.
		y = 0.7 - y;
		send(surface, MouseEvent, "mousedown", 0.1);
		// Four moves, from 0.2 to 0.5, each with its own wait for a frame. Fifteen rounds thus
		// give 60 times for drags but 15 for ends.
		for (let step = 2; step < 6; step++) {
			times.drags.push(await measure(() => send(window, MouseEvent, "mousemove", step / 10)));
		}
		// The frames of the drag must be over, or one of them would pass for the answer to the
		// release.
		await rest();
		const release = () => {
			// Both events belong to one release and share one measurement. They keep the place of
			// the last move, so the colour does not change again.
			send(window, PointerEvent, "pointerup", 0.5);
			send(window, MouseEvent, "mouseup", 0.5);
		};
		times.ends.push(await measure(release));
		await rest();
		const repaint = () => {
			linked.albedoColor.g = 1 - linked.albedoColor.g;
			engine.wake();
		};
		times.repaints.push(await measure(repaint));
	}
	return times;
}

async function openScene(build, folder) {
	const editor = await openEditor(build, folder);
	const { page } = editor;
	await page.getByRole("button", { name: "Not now" }).click({ timeout: 120_000 });
	await page.getByText("Scene loaded and editor is ready.").waitFor({ state: "attached", timeout: 120_000 });
	await setTimeout(5000);
	// Must come before `preparePage`, which reads `window.benchEditor` as soon as it runs.
	await takeEditor(page);
	await page.evaluate(preparePage);
	return editor;
}

/** How many times as long a link takes to show a save of its scene as the window that has saved it took to open that scene. */
async function measureSave(page) {
	const files = page.getByTestId("assets-browser");
	await files.getByRole("option", { name: "assets", exact: true }).dblclick();
	await files.getByRole("option", { name: "large.scene", exact: true }).click({ button: "right" });
	// Listens before the click that opens the window, as the event could otherwise be over before
	// anybody waits for it.
	const coming = page.context().waitForEvent("page");
	await page.getByRole("menuitem", { name: "Edit..." }).click();
	const window = await coming;
	// Starts when the new window is known, so the menu and the creation of the window do not count
	// as opening.
	const begin = performance.now();
	await window.getByText("Scene loaded and editor is ready.").waitFor({ state: "attached", timeout: 120_000 });
	const opening = performance.now() - begin;
	await setTimeout(5000);
	const times = [];
	for (let round = 0; round < 3; round++) {
		// The first round turns a "Box" into "Edited 0"; the pattern takes both, so that later
		// rounds find a row even if the edited one comes first.
		await window
			.getByRole("treeitem", { name: /^(Box|Edited)/ })
			.first()
			.click();
		await window.getByLabel("Name", { exact: true }).first().fill(`Edited ${round}`);
		// Typing the name stays outside: the clock covers the save and its way to the other
		// window.
		const start = performance.now();
		await window.keyboard.press("Control+S");
		// Runs in the page that holds the link, so `window` here is that page's global object and
		// not the constant above. The name is new in each round, so an earlier save cannot satisfy
		// it. Looking every 50 ms makes the time coarse by about as much.
		const isShown = (name) => window.benchEditor.layout.preview.scene.meshes.some((mesh) => mesh.name === name);
		await page.waitForFunction(isShown, `Edited ${round}`, { timeout: 120_000, polling: 50 });
		times.push(performance.now() - start);
		await setTimeout(3000);
	}
	if (process.env.KORVALE_BENCH_DETAILS) console.log({ opening, times });
	// A median of 3 s for a save and 2 s for the opening give 1.5.
	return median(times) / opening;
}

/**
 * The keys of `many` lead, and `few` needs a list under each of them. Keys that only `few` has are
 * passed over.
 */
function compare(report, [few, many], place, limit) {
	for (const [name, times] of Object.entries(many)) {
		if (process.env.KORVALE_BENCH_DETAILS) console.log({ name, few: median(few[name]), many: median(times) });
		report(`${name} until the frame shows it, ${place}`, median(times) / median(few[name]), limit);
	}
}

export default async function benchEdits(report) {
	const build = process.env.KORVALE_BUILD ?? (await buildApplication());
	const folder = mkdtempSync(join(tmpdir(), "korvale-edits-"));
	// Holds the editor that is open now and is emptied after each regular end, so that the cleanup
	// closes one left by a failure and none twice.
	let editor;
	try {
		const { makeLargeScene } = await importTypescript("tests/support/make-large-scene.ts");
		const results = [];
		for (const [count, lamps] of [
			[50, 0],
			[5000, 0],
			[5000, 200],
		]) {
			const project = `${count} boxes, ${lamps} lamps`;
			await makeLargeScene(join(folder, project, "project"), count, lamps);
			editor = await openScene(build, join(folder, project));
			results.push(await editor.page.evaluate(measureMoves, [rounds, 4]));
			await editor.end();
			editor = undefined;
		}
		// In the order of the list above; a case put in between would shift these names.
		const [few, many, lit] = results;
		compare(report, [few.times, many.times], "5,000 boxes against 50", 1.5);
		// Light itself takes its time on computers without a graphics card.
		const repaints = { "a typed number": lit.repaints, "an undo": lit.repaints };
		// The plain repaint stands in for the small scene under both names: an edit of 260 ms
		// against a repaint of 200 ms gives 1.3, whatever the lamps cost.
		compare(report, [repaints, lit.times], "5,000 boxes with 200 lamps, against the same frame without an edit", 1.5);

		const { makeLinkingScene } = await importTypescript("tests/support/make-linking-scene.ts");
		const besideLinks = [];
		for (const count of [50, 10_000]) {
			await makeLinkingScene(join(folder, `linked ${count}/project`), count);
			editor = await openScene(build, join(folder, `linked ${count}`));
			const { page } = editor;
			const { times: moves } = await page.evaluate(measureMoves, [rounds, 3]);
			// Relies on the node that `measureMoves` has left selected, whose material the
			// inspector shows. `measureColors` finds its surface only once this picker is open.
			await page.getByLabel("Albedo picker").click();
			const { drags, ends, repaints } = await page.evaluate(measureColors, rounds);
			besideLinks.push({ ...moves, "a dragged colour": drags });
			await page.keyboard.press("Escape");
			if (count === 10_000) {
				if (process.env.KORVALE_BENCH_DETAILS) console.log({ end: median(ends), repaint: median(repaints) });
				report("the end of that drag, against another colour for all linked meshes", median(ends) / median(repaints), 1.5);
				report("a link of 10,000 meshes that shows a save of its scene, against opening that scene", await measureSave(page), 2);
			}
			await editor.end();
			editor = undefined;
		}
		// Each frame looks through all meshes, whatever was edited. Of a dragged colour there is little else.
		compare(report, besideLinks, "beside a link to 10,000 meshes against 50", 2);
	} finally {
		// Comes before the folder is removed, as the editor has its project in there.
		await editor?.end();
		rmSync(folder, { recursive: true, force: true, maxRetries: 10, retryDelay: 100 });
	}
}
