// What coding agents wait for: the list of tools, a thousand boxes by one call, a move in a large scene, a large screenshot.
import { spawn } from "node:child_process";
import { chmodSync, cpSync, existsSync, mkdirSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { createInterface } from "node:readline";
import { setTimeout } from "node:timers/promises";
import { buildApplication } from "../scripts/build.mjs";
import { openEditor } from "./application/open-editor.mjs";
import { findLongest, trace } from "./application/tasks.mjs";
import { median } from "./median.mjs";

/** An agent's end of the bridge: lines of JSON. */
class Bridge {
	/**
	 * Maps a request's id to the function that resolves its promise, so answers may come back in
	 * another order than the questions.
	 */
	waiting = new Map();
	lastId = 0;

	/**
	 * Input and output are pipes for the protocol, while errors go straight to the terminal and so
	 * never mix with the lines of JSON.
	 */
	constructor({ command, args, env }) {
		this.process = spawn(command, args, { env: { ...process.env, ...env }, stdio: ["pipe", "pipe", "inherit"] });
		createInterface({ input: this.process.stdout }).on("line", (line) => {
			const { id, result } = JSON.parse(line);
			// A message whose id nobody waits for, such as a notification without one, is passed
			// over.
			this.waiting.get(id)?.(result);
		});
	}

	send(message) {
		this.process.stdin.write(`${JSON.stringify({ jsonrpc: "2.0", ...message })}\n`);
	}

	/**
	 * The resolver is stored before the request is written, so the answer always finds it. Ids
	 * start at 1 and are not used again within a bridge.
	 */
	ask(method, params = {}) {
		const id = ++this.lastId;
		const answer = new Promise((resolve) => this.waiting.set(id, resolve));
		this.send({ id, method, params });
		return answer;
	}

	/**
	 * Has to be over before tools are listed or called: the protocol opens with a request, then a
	 * notification. The latter has no id and gets no answer, hence `send` and not `ask`.
	 */
	async begin() {
		await this.ask("initialize", { protocolVersion: "2025-06-18", capabilities: {}, clientInfo: { name: "bench", version: "1" } });
		this.send({ method: "notifications/initialized" });
	}

	/**
	 * A tool reports its failure within an ordinary result. Throwing here keeps a failed call from
	 * being timed as if it had done its work. Only the first piece of the content is returned.
	 */
	async call(name, data) {
		const { content, isError } = await this.ask("tools/call", { name, arguments: data });
		if (isError) {
			throw new Error(content[0].text);
		}
		return content[0];
	}

	/** What an automation script answers. */
	async run(content) {
		return JSON.parse((await this.call("run_agent_script", { content })).text).result;
	}
}

/**
 * Counts the start of a new process, the handshake and the list. The process is killed only after
 * the time has been taken.
 */
async function measureList(start) {
	const begun = performance.now();
	const bridge = new Bridge(start);
	await bridge.begin();
	await bridge.ask("tools/list");
	const time = performance.now() - begun;
	bridge.process.kill();
	return time;
}

/**
 * The yardstick for `measureList`: how long the same runtime needs from its start to its first
 * output. The script at `path` must print something, or this waits forever.
 */
async function measureEmptyScript(path) {
	const begun = performance.now();
	const script = spawn(process.execPath, [path], { stdio: ["ignore", "pipe", "ignore"] });
	await new Promise((resolve) => script.stdout.once("data", resolve));
	return performance.now() - begun;
}

/**
 * Goes into the text of the script below as well as into the batch, so that both sides make
 * equally many.
 */
const boxes = 1000;

/** What the command "Box Mesh" does, a thousand times in one step of the history. */
const boxesByCommand = `
import { MeshBuilder, Tools } from "korvale";
import { registerUndoRedo, UniqueNumber } from "korvale-editor";

const giveIds = (object) => Object.assign(object, { id: Tools.RandomId(), uniqueId: UniqueNumber.Get() });

export async function main({ layout: { graph, inspector, preview } }) {
	const start = performance.now();
	const objects = [];
	const make = () => {
		const record = { type: "Box", width: 100, depth: 100, height: 100, sideOrientation: 0 };
		const mesh = giveIds(MeshBuilder.CreateBox("New Box", record, preview.scene));
		giveIds(mesh.geometry);
		mesh.metadata = structuredClone(record);
		mesh.receiveShadows = true;
		return mesh;
	};
	registerUndoRedo({
		objects,
		executeRedo: true,
		undo() {},
		redo: () => objects.push(...Array.from({ length: ${boxes} }, make)),
		action() {
			graph.setSelectedNode(objects[0]);
			inspector.setEditedObject(objects[0]);
		},
	});
	await graph.refresh();
	// React draws their rows after this frame, and the next one paints them. An agent's are painted with the first.
	await new Promise(requestAnimationFrame);
	await new Promise((resolve) => setTimeout(resolve));
	return performance.now() - start;
}`;

/** Lets the page note how long the next batch takes there: from its first edit until the frame after the last thing that it does. */
const noteBatch = `
import { onEditedObservable } from "korvale-editor";

export function main({ layout: { assets } }) {
	// What follows this run itself is over by then.
	setTimeout(() => {
		const batch = {};
		globalThis.batch = batch;
		onEditedObservable.addOnce(() => {
			batch.start = performance.now();
		});
		assets.refresh = () => {
			requestAnimationFrame(() => {
				batch.end = performance.now();
			});
			delete assets.refresh;
			return assets.refresh();
		};
	}, 500);
}`;
/**
 * Works only after `noteBatch` and a batch: the two times lie on `globalThis`, where a later
 * script of the same page can still read them.
 */
const readTime = "export const main = () => globalThis.batch.end - globalThis.batch.start;";

/**
 * Loops over a copy, because a mesh that leaves the list while it is walked would make the loop
 * skip the next one.
 */
const clear = `
export function main({ layout: { preview } }) {
	for (const mesh of preview.scene.meshes.slice()) {
		mesh.dispose();
	}
}`;

/**
 * The names count from "Node 0" up, and `measureMoves` finds the nodes by them. It moves 60, so
 * `count` must be at least that.
 */
const makeNodes = (count) => `
import { Tools, TransformNode } from "korvale";
import { UniqueNumber } from "korvale-editor";

export async function main({ layout: { preview } }) {
	for (let index = 0; index < ${count}; index++) {
		const node = new TransformNode("Node " + index, preview.scene);
		Object.assign(node, { id: Tools.RandomId(), uniqueId: UniqueNumber.Get() });
	}
}`;

/**
 * Used by the tool's call and by the script in the page, so that both take the same picture.
 */
const size = { width: 1920, height: 1080 };

/**
 * Times a resize, one render and the reading of the canvas. The reading begins at the large size,
 * and the old size is restored before it is awaited, so the next round starts from the window's
 * own size again.
 */
const pictureInPage = `
export async function main({ layout: { preview: { engine, scene } } }) {
	const [width, height] = [engine.getRenderWidth(), engine.getRenderHeight()];
	const start = performance.now();
	engine.setSize(${size.width}, ${size.height});
	scene.render();
	const picture = engine.readCanvas();
	engine.setSize(width, height);
	await picture;
	return performance.now() - start;
}`;

/**
 * Rounds run one after another, so they don't compete. `measure` gets the number of its round,
 * from 0, and the median keeps a single slow round from deciding.
 */
async function repeat(rounds, measure) {
	const times = [];
	for (let round = 0; round < rounds; round++) {
		times.push(await measure(round));
	}
	return median(times);
}

/**
 * Waits a second after making the nodes, so that work they cause is less likely to fall into the
 * first rounds. Each round moves another node: round 7 puts "Node 7" at [7, 0, 0].
 */
async function measureMoves(bridge, count) {
	await bridge.run(makeNodes(count));
	await setTimeout(1000);
	return repeat(60, async (round) => {
		const start = performance.now();
		await bridge.call("set_node_transform", { nodeName: `Node ${round}`, position: [round, 0, 0] });
		return performance.now() - start;
	});
}

/** A window whose agent has told how it reaches the tools. */
async function openWithAgent(build, folder) {
	// `openEditor` makes `folder` the application's HOME, so this is its ~/.local/bin.
	const programs = join(folder, ".local/bin");
	mkdirSync(programs, { recursive: true });
	writeFileSync(
		join(programs, "claude"),
		`#!/bin/sh\nexec "${process.execPath}" "${process.cwd()}/tests/support/programs/agent/index.mjs" claude 2.1.283 "$@"\n`,
	);
	// A newly written file may not be executed until its mode says so.
	chmodSync(join(programs, "claude"), 0o755);
	cpSync("tests/fixtures/empty", join(folder, "project"), { recursive: true });
	const editor = await openEditor(build, folder, { SHELL: "/bin/sh" });
	const { page } = editor;
	await page.getByRole("button", { name: "Trust project" }).click({ timeout: 120_000 });
	await page.evaluate(() => localStorage.setItem("editor-experimental-features", "true"));
	// The setting is read from storage by a page that starts anew; the buttons of the old one say
	// nothing about it.
	await page.reload();
	await page.getByRole("button", { name: "AI Assistant" }).click({ timeout: 120_000 });
	const told = join(folder, "agents.log");
	// The log holds one JSON object a line, and the first with a `server` tells how to start the
	// bridge. A log that doesn't exist yet counts as empty, and the filter drops the empty piece
	// after the last line break.
	const findStart = () => {
		const facts = existsSync(told) ? readFileSync(told, "utf8").split("\n").filter(Boolean) : [];
		return facts.map((fact) => JSON.parse(fact).server).find(Boolean);
	};
	while (!findStart()) {
		await setTimeout(50);
	}
	// `start` has the command, arguments and environment that `Bridge` takes.
	return { ...editor, start: findStart() };
}

export default async function benchAgents(report) {
	const build = process.env.KORVALE_BUILD ?? (await buildApplication());
	const folder = mkdtempSync(join(tmpdir(), "korvale-agents-"));
	// Declared outside the `try`, so that `finally` can end whichever of the two had been started
	// when something failed.
	let editor;
	let bridge;
	try {
		editor = await openWithAgent(build, folder);
		const { page, start } = editor;
		const show = (details) => process.env.KORVALE_BENCH_DETAILS && console.log(details);

		const empty = join(folder, "empty.js");
		writeFileSync(empty, "console.log(1)");
		// The second measurement starts only when the first is over, as elements of an array are
		// awaited in turn.
		const [list, script] = [await repeat(7, () => measureList(start)), await repeat(7, () => measureEmptyScript(empty))];
		show({ list, script });
		report("from the start of the bridge to the list of tools, against an empty script", list / script, 3);

		bridge = new Bridge(start);
		await bridge.begin();
		const actions = Array.from({ length: boxes }, () => ({ endpoint: "create_primitive_mesh", data: { type: "box" } }));
		const batches = [];
		const commands = [];
		// Both ways take turns within a round, so a machine that slows down over time affects them
		// alike.
		for (let round = 0; round < 7; round++) {
			commands.push(await bridge.run(boxesByCommand));
			await bridge.run(clear);
			await bridge.run(noteBatch);
			// `noteBatch` starts to listen 500 ms after its run. A batch sent sooner would go
			// unnoticed, and `readTime` would find no times.
			await setTimeout(1000);
			await bridge.call("execute_batch", { actions });
			batches.push(await bridge.run(readTime));
			await bridge.run(clear);
			await setTimeout(1000);
		}
		show({ batches, commands });
		report("1,000 boxes by one call, against the menu's command", median(batches) / median(commands), 1.5);

		// The small scene comes first, because `measureMoves` leaves its nodes in the scene.
		const few = await measureMoves(bridge, 100);
		const many = await measureMoves(bridge, 10_000);
		show({ few, many });
		report("a move in a scene of 10,000 nodes, against one of 100", many / few, 1.3);

		const picture = await repeat(5, async () => {
			const begun = performance.now();
			await bridge.call("get_screenshot", size);
			return performance.now() - begun;
		});
		const alone = await repeat(5, () => bridge.run(pictureInPage));
		show({ picture, alone });
		report("a picture of 1920 × 1080 until the agent has it, against taking it in the page", picture / alone, 1.5);

		// `toJSON` gives a plain object, whose name and start time survive the way from the page
		// to this process.
		const mark = () => page.evaluate(() => performance.mark("bench").toJSON());
		const { outcome, events } = await trace(page, async () => {
			const first = await mark();
			await bridge.call("get_screenshot", size);
			return { first, last: await mark() };
		});
		// The first mark serves twice: it opens the span that is searched, and it ties the page's
		// clock to that of the trace.
		const { worked } = findLongest(events, outcome.first, outcome.first.startTime, outcome.last.startTime);
		show({ worked });
		report("the longest task of the page meanwhile, against 100 ms", worked / 100, 1);
	} finally {
		// The folder goes last, since the application keeps its profile in it until it has ended.
		// The retries cover files that are still being written or released.
		bridge?.process.kill();
		await editor?.end();
		rmSync(folder, { recursive: true, force: true, maxRetries: 10, retryDelay: 100 });
	}
}
