// The animation editor with many tracks and keys: what it costs while they play, are scrubbed, dragged and chosen.
import { mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { setTimeout } from "node:timers/promises";
import { buildApplication } from "../scripts/build.mjs";
import { importTypescript } from "../scripts/run-typescript.mjs";
import { openEditor } from "./application/open-editor.mjs";
import { findLongest, trace } from "./application/tasks.mjs";
import { median } from "./median.mjs";

/**
 * An even number, so that in `compare` each order of the cases comes up 12 times.
 */
const rounds = 24;

/** Runs in the page. React keeps its components in a tree; the editor's root is the first with a layout. */
function reachEditor() {
	const main = document.getElementById("korvale-editor-main-div");
	// React ends this property's name with random characters, so only its beginning can be
	// searched for.
	const key = Object.keys(main).find((name) => name.startsWith("__reactContainer"));
	let fiber = main[key];
	while (!fiber.stateNode?.layout) {
		fiber = fiber.child;
	}
	const editor = fiber.stateNode;
	// Functions that run in the page share nothing with this module; later ones find the editor
	// through this global.
	globalThis.editorOfBench = editor;
	// Resolves in the callback of `setState`, when React has applied the new state. Before that,
	// the refresh would still see the old one.
	return new Promise((resolve) =>
		editor.setState({ enableExperimentalFeatures: true }, () => {
			editor.layout.animations.refresh();
			resolve();
		}),
	);
}

/** Runs in the page: milliseconds until it has answered a click on the row of this name. */
async function measureSelection([name, other]) {
	// The text must match exactly, as "Few keys" and similar names stand side by side. The event
	// has to bubble, because React listens at its root and not on the row.
	const click = (name) => {
		const row = [...document.querySelectorAll('[data-testid="graph"] [role="treeitem"]')].find(({ textContent }) => textContent === name);
		row.dispatchEvent(new MouseEvent("click", { bubbles: true, cancelable: true }));
	};
	// Selecting another row first makes the timed click a real change. The pause keeps the work
	// after this click out of the measurement.
	click(other);
	await new Promise((resolve) => setTimeout(resolve, 250));
	const start = performance.now();
	click(name);
	// React can finish the updates of a click in a microtask, and this lets those run before the
	// clock is read.
	await null;
	// What has changed is laid out, too.
	document.body.getBoundingClientRect();
	return performance.now() - start;
}

/** Runs in the page: milliseconds from each move of a pointer that scrubs to the next frame of the engine, by which the object has moved. */
async function measureScrub(count) {
	const { animations, preview } = globalThis.editorOfBench.layout;
	const grid = document.querySelector('[data-testid="animations"] [role="grid"]');
	// On the ruler, where no key is in the way.
	const { left, top } = grid.getBoundingClientRect();
	// Events go to the element at one fixed point, and only their coordinate moves. `buttons` is 1
	// while the main button is held and 0 once it is released.
	const send = (type, x) => {
		const options = { bubbles: true, cancelable: true, clientX: x, clientY: top + 10, buttons: type === "pointerup" ? 0 : 1 };
		document.elementFromPoint(left + 300, top + 10).dispatchEvent(new PointerEvent(type, options));
	};
	animations.setCurrentTime(0);
	send("pointerdown", left + 300);
	send("pointermove", left + 300);
	const times = [];
	for (let index = 1; index <= count; index++) {
		const before = animations.currentTime;
		await new Promise((resolve) => setTimeout(resolve, 30));
		const start = performance.now();
		// The offset runs from 11 to 49 and then falls back to 10, so two moves in a row never
		// share a position. The check below relies on that: an unchanged position might leave the
		// time as it was.
		send("pointermove", left + 300 + 10 + (index % 40));
		// Handlers have run by the time that `dispatchEvent` returns, so the next frame to end is
		// the first that can show the new time.
		await new Promise((resolve) => preview.engine.onEndFrameObservable.addOnce(resolve));
		times.push(performance.now() - start);
		if (animations.currentTime === before) {
			throw new Error("The time has not followed the pointer.");
		}
	}
	send("pointerup", left + 300);
	return times;
}

export default async function benchAnimations(report) {
	const build = process.env.KORVALE_BUILD ?? (await buildApplication());
	const folder = mkdtempSync(join(tmpdir(), "korvale-animations-"));
	let editor;
	try {
		const { makeAnimatedScene } = await importTypescript("tests/support/make-animated-scene.ts");
		await makeAnimatedScene(join(folder, "project"), {
			Still: { tracks: 0, keys: 0 },
			"One track": { tracks: 1, keys: 10 },
			"Few keys": { tracks: 50, keys: 10 },
			"Many keys": { tracks: 50, keys: 1000 },
		});
		editor = await openEditor(build, folder);
		const { page } = editor;
		await page.getByRole("button", { name: "Not now" }).click({ timeout: 120_000 });
		await page.getByText("Scene loaded and editor is ready.").waitFor({ state: "attached", timeout: 120_000 });
		await page.evaluate(reachEditor);

		const session = await page.context().newCDPSession(page);
		// The browser returns these metrics only after they have been enabled.
		await session.send("Performance.enable");
		// `TaskDuration` is a running total in seconds, as is the number of frames in its way, so
		// only differences between two readings mean anything.
		const readWork = async () => {
			const { metrics } = await session.send("Performance.getMetrics");
			const frames = await page.evaluate(() => globalThis.editorOfBench.layout.preview.engine.frameId);
			return { busy: metrics.find(({ name }) => name === "TaskDuration").value, frames };
		};
		/** Seconds of the page's thread for a frame. */
		const measureFrames = async (seconds) => {
			const before = await readWork();
			await setTimeout(seconds * 1000);
			const after = await readWork();
			// Dividing by the frames makes spans with different frame rates comparable: 0.5 s of
			// work over 100 frames is 0.005 s each.
			return (after.busy - before.busy) / (after.frames - before.frames);
		};
		const showTab = (name) => page.getByRole("tab", { name, exact: true }).click();
		const select = (name) => page.getByRole("treeitem", { name, exact: true }).click();
		// The verb is handed over as an argument, because the inner function runs in the page and
		// can't see the outer variable.
		const run = (verb) => page.evaluate((verb) => globalThis.editorOfBench.layout.animations[verb](), verb);

		const compare = async (measure, cases) => {
			const times = cases.map(() => []);
			for (let round = 0; round < rounds; round++) {
				// Each is as often the first as the last: what went before counts, too.
				const order = [...cases.entries()];
				// Odd rounds run backwards. The index travels with its case, so the times still
				// land in the right list and the medians come back in the order of `cases`.
				for (const [index, one] of round % 2 ? order.reverse() : order) {
					times[index].push(await measure(one));
				}
			}
			return times.map(median);
		};

		// With the console in front, the animation editor is hidden, which is what the first
		// comparison needs.
		await showTab("Console");
		const [hidden, none] = await compare((name) => page.evaluate(measureSelection, [name, "One track"]), ["Many keys", "Still"]);
		report("choosing an object with 50,000 keys behind another tab, against one without tracks", hidden / none, 1.1);
		await showTab("Animations");
		const [many, few] = await compare((name) => page.evaluate(measureSelection, [name, "Still"]), ["Many keys", "Few keys"]);
		report("choosing an object with 50 tracks of 1,000 keys, against one with 50 of 10", many / few, 2);

		const scrubs = {};
		for (const name of ["Few keys", "One track"]) {
			await select(name);
			await setTimeout(500);
			scrubs[name] = median(await page.evaluate(measureScrub, 60));
		}
		report("scrubbing 50 tracks, against one", scrubs["Few keys"] / scrubs["One track"], 1.5);

		await select("Many keys");
		// The tabs alternate over four rounds. Half a second after the start is left out, so that
		// the two seconds measured hold playback rather than its beginning.
		const playing = await (async () => {
			const times = { Animations: [], Console: [] };
			for (let round = 0; round < 4; round++) {
				for (const tab of ["Animations", "Console"]) {
					await showTab(tab);
					await run("play");
					await setTimeout(500);
					times[tab].push(await measureFrames(2));
					await run("stop");
				}
			}
			return { front: median(times.Animations), behind: median(times.Console) };
		})();
		report("a frame of the page while 50 tracks play, against the same behind another tab", playing.front / playing.behind, 1.3);

		await showTab("Animations");
		await select("Few keys");
		await setTimeout(2000);
		// Read before anything plays, but with the same object selected and the same tab in front
		// as after the playback.
		const untouched = await measureFrames(4);
		await run("play");
		// This wait must outlast the tracks of "Few keys", or the figure would include playback
		// that is still running.
		await setTimeout(4000);
		const ended = await measureFrames(4);
		await run("stop");
		report("a playback that has come to its end, against an untouched scene", ended / untouched, 1.1);

		await select("Many keys");
		const longest = await measureDrag(page);
		report("the longest task while a key is dragged, in parts of 50 ms", longest / 50, 1);
		if (process.env.KORVALE_BENCH_DETAILS) console.log({ hidden, none, many, few, scrubs, playing, untouched, ended, longest });
	} finally {
		await editor?.end();
		rmSync(folder, { recursive: true, force: true, maxRetries: 10, retryDelay: 100 });
	}
}

/** The longest task while a key is dragged, in milliseconds that the page worked. */
async function measureDrag(page) {
	// Several tracks can have a key of this name, hence `first`. Five pixels inward, the pointer
	// lands on the key and not on its edge.
	const { x, y } = await page.getByRole("button", { name: "position.y, frame 30", exact: true }).first().boundingBox();
	await page.mouse.move(x + 5, y + 5);
	const note = (name) =>
		page.evaluate((name) => {
			const { startTime } = performance.mark(name);
			return { name, startTime };
		}, name);
	const { outcome, events } = await trace(page, async () => {
		const begin = await note("drag begins");
		await page.mouse.down();
		// Forty steps of about 5 pixels each give the page a stream of moves, as a hand would,
		// instead of one jump.
		await page.mouse.move(x + 200, y + 5, { steps: 40 });
		await page.mouse.up();
		// Work that follows the release still belongs to the drag, so the second mark waits for
		// it.
		await setTimeout(500);
		return [begin, await note("drag is over")];
	});
	const [begin, end] = outcome;
	// Either mark could tie the clocks together. With the later one, a beginning 800 ms before it
	// lies 800,000 microseconds before its time in the trace.
	return findLongest(events, end, begin.startTime, end.startTime).worked;
}
