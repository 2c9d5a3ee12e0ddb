// Edits in a scene of 10,000 nodes against the same edits in one of 100, and what scrolling and searching the tree cost.
import { mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { buildApplication } from "../scripts/build.mjs";
import { importTypescript } from "../scripts/run-typescript.mjs";
import { openEditor } from "./application/open-editor.mjs";
import { median } from "./median.mjs";

/**
 * Rounds that count in each window. The loop starts at -3, so three more run first and their times
 * are dropped.
 */
const rounds = 31;
/**
 * Each name must be a key that `measureEdits` writes into its result, since the report looks the
 * times up by it.
 */
const edits = ["select", "rename", "undo of a name", "move under another node", "undo of a move", "place by number", "undo of a place"];
async function openScene(build, folder) {
	const editor = await openEditor(build, folder);
	await editor.page.getByRole("button", { name: "Not now" }).click({ timeout: 120_000 });
	await editor.page.getByText("Scene loaded and editor is ready.").waitFor({ state: "attached", timeout: 120_000 });
	return editor;
}

/**
 * Runs in the page. Each step is an event of the user, measured until the page has answered it; the viewport's frames,
 * which draw as many nodes as there are, stay outside.
 */
export async function measureEdits() {
	// Lets a frame and 60 ms pass, so that work left over from one step does not fall into the
	// time of the next.
	const settle = async () => {
		await new Promise(requestAnimationFrame);
		await new Promise((resolve) => setTimeout(resolve, 60));
	};
	const times = {};
	// The clock stops one microtask after the step: handlers and the microtasks they queue
	// directly count, while timers and animation frames do not.
	const measure = async (name, step) => {
		await settle();
		const start = performance.now();
		step();
		await null;
		times[name] = performance.now() - start;
	};
	const send = (target, Type, name, options) => target.dispatchEvent(new Type(name, { bubbles: true, cancelable: true, ...options }));
	// Looked up anew at each call, as an edit may replace or reorder the rows. The index counts
	// only rows that are in the document now.
	const row = (index) => document.querySelectorAll('[role="treeitem"]')[index];
	const undo = () => send(document.body, KeyboardEvent, "keydown", { key: "z", ctrlKey: true });

	await measure("select", () => send(row(4), MouseEvent, "click"));

	send(document.body, KeyboardEvent, "keydown", { key: "F2" });
	await settle();
	const input = document.querySelector('[role="treeitem"] input');
	// A random name makes every round a real change; the same name again might be no edit at all.
	input.value = `Node ${Math.random()}`;
	await measure("rename", () => send(input, KeyboardEvent, "keydown", { key: "Enter" }));
	await measure("undo of a name", undo);

	// One object serves both events, so the drop can read what the start of the drag has put into
	// it. Only the drop is timed.
	const dataTransfer = new DataTransfer();
	send(row(4).querySelector("[draggable]"), DragEvent, "dragstart", { dataTransfer });
	await measure("move under another node", () => send(row(6).querySelector("[draggable]"), DragEvent, "drop", { dataTransfer }));
	await measure("undo of a move", undo);

	// The undo draws the inspector anew.
	await settle();
	const position = document.querySelector('[data-testid="inspector"] input[aria-label="Position x"]');
	position.focus();
	// `setRangeText` fires no event of its own, hence the `input` event by hand. The clock runs
	// for the blur alone.
	position.setRangeText("7");
	send(position, InputEvent, "input");
	await measure("place by number", () => position.blur());
	await measure("undo of a place", undo);

	const tree = document.querySelector('[role="tree"]');
	// The browser would send its own scroll event only later, with a frame. Sending one here
	// brings the handler into the measured step.
	await measure("scroll", () => {
		tree.scrollTop = tree.scrollHeight * Math.random();
		send(tree, Event, "scroll");
	});
	const search = document.querySelector('input[aria-label="Search the scene"]');
	// Calls the prototype's setter, past any `value` property that a UI library may have put on
	// the element to notice changes.
	const write = (text) => {
		Object.getOwnPropertyDescriptor(HTMLInputElement.prototype, "value").set.call(search, text);
		send(search, InputEvent, "input");
	};
	await measure("search", () => write("ox 1"));
	// Counted while the search still stands. It is a number of rows among milliseconds, but goes
	// through the same median.
	times.rows = document.querySelectorAll('[role="treeitem"]').length;
	await measure("end of a search", () => write(""));
	tree.scrollTop = 0;
	return times;
}

export default async function benchEditor(report) {
	const build = process.env.KORVALE_BUILD ?? (await buildApplication());
	const folder = mkdtempSync(join(tmpdir(), "korvale-editor-"));
	const windows = [];
	try {
		const { makeCrowdedScene } = await importTypescript("tests/support/make-crowded-scene.ts");
		for (const count of [100, 10_000]) {
			await makeCrowdedScene(join(folder, `${count}/project`), count);
			windows.push(await openScene(build, join(folder, `${count}`)));
		}
		const times = windows.map(() => []);
		for (let round = -3; round < rounds; round++) {
			for (const [index, { page }] of windows.entries()) {
				// The function is sent to the page as text, so it can use nothing from this
				// module.
				const measured = await page.evaluate(measureEdits);
				if (round >= 0) {
					times[index].push(measured);
				}
			}
		}
		const pick = (name) => times.map((list) => median(list.map((measured) => measured[name])));
		for (const name of edits) {
			// The page's clock tells no shorter times.
			const [few, many] = pick(name).map((time) => Math.max(0.1, time));
			if (process.env.KORVALE_BENCH_DETAILS) console.log({ name, few, many });
			// The floor of 0.1 ms keeps tiny times from making wild ratios: 0.04 and 0.12 ms give
			// 0.12 / 0.1 = 1.2, not 3.
			report(`${name}, 10,000 nodes against 100`, many / few, name === "select" ? 1.3 : 1.5);
		}
		for (const name of ["scroll", "search", "end of a search"]) {
			report(`${name} among 10,000 nodes, of 50 ms`, pick(name)[1] / 50, 1);
		}
		report("rows drawn of those that a search finds, of 100", pick("rows")[1] / 100, 1);
	} finally {
		// Only windows that did open are in the list, so this also works when a later one fails to
		// load.
		await Promise.all(windows.map(({ end }) => end()));
		rmSync(folder, { recursive: true, force: true, maxRetries: 10, retryDelay: 100 });
	}
}
