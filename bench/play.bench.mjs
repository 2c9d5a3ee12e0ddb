// Plays a scene of 2,000 meshes and 50 scripts, against opening the same scene in the editor.
import { cpSync, mkdirSync, mkdtempSync, readdirSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { setTimeout } from "node:timers/promises";
import { buildApplication } from "../scripts/build.mjs";
import { importTypescript } from "../scripts/run-typescript.mjs";
import { openEditor } from "./application/open-editor.mjs";
import { takeEditor } from "./application/take-editor.mjs";
import { median } from "./median.mjs";

const meshes = 2000;
const scripts = 50;
/**
 * Playing takes one round more than this, because its first game is not counted.
 */
const rounds = 3;
/** Each mesh names a file of a folder. A second scene is the same. */
function nameFiles(project) {
	const [assets, scene] = [join(project, "assets"), join(project, "assets/large.scene")];
	for (const name of ["to", "from/used"]) {
		mkdirSync(join(assets, name), { recursive: true });
	}
	for (const [index, name] of readdirSync(join(scene, "meshes")).entries()) {
		const path = join(scene, "meshes", name);
		const file = JSON.parse(readFileSync(path, "utf8"));
		file.meshes[0].metadata.file = `assets/from/used/${index}.txt`;
		writeFileSync(path, JSON.stringify(file, null, 4));
		writeFileSync(join(assets, `from/used/${index}.txt`), "");
	}
	// Copied last, so that the second scene names the same files, and the same scripts if they are
	// attached by then.
	cpSync(scene, join(assets, "other.scene"), { recursive: true });
}

/**
 * Runs inside the page and reads `benchEditor` there, so it is called only after `takeEditor`.
 */
const moveUsedFiles = (page, from, to) =>
	page.evaluate(
		async ([from, to]) => {
			const { assets } = benchEditor.layout;
			const path = (name) => `${assets.projectFolder}/assets/${name}`;
			assets.setState({ selectedKeys: [path(`${from}/used`)] });
			// Lets a frame pass, so that the selection has taken hold before the move works on it.
			await new Promise(requestAnimationFrame);
			await assets.handleMoveSelectedFilesTo(path(to));
		},
		[from, to],
	);

/**
 * Gives the first 50 mesh files one script each, and writes it into `src` under the name that the
 * mesh holds as its key. The folder must not exist yet, or `mkdirSync` throws.
 */
function attachScripts(project) {
	const folder = join(project, "assets/large.scene/meshes");
	mkdirSync(join(project, "src"));
	for (const [index, name] of readdirSync(folder).slice(0, scripts).entries()) {
		const path = join(folder, name);
		const file = JSON.parse(readFileSync(path, "utf8"));
		file.meshes[0].metadata.scripts = [{ key: `turn${index}.ts`, enabled: true }];
		writeFileSync(path, JSON.stringify(file, null, 4));
		writeScript(project, index, 0.01);
	}
}

/**
 * The speed becomes part of the text, so another speed makes another file: 0.01 at first, then 1,
 * 2 and so on.
 */
const writeScript = (project, index, speed) =>
	writeFileSync(
		join(project, `src/turn${index}.ts`),
		`import type { Mesh } from "@korvale/core";\nexport function onUpdate(mesh: Mesh) { mesh.rotation.y += ${speed}; }\n`,
	);

/** In the page, before anything else: when the scene was loaded, and when a game could be seen. */
function watchPage() {
	// The page gets this function as text, so it can use nothing from outside its body. Each load
	// starts with fresh values.
	const seen = { start: 0, loaded: 0, played: [] };
	globalThis.seen = seen;
	let isCovered = false;
	new MutationObserver((changes) => {
		const cover = document.querySelector('[data-testid="play-cover"]');
		// A game counts as seen in the first animation frame after the cover has gone, not while
		// it is still there. The moment is taken with `Date.now`, because Node compares it with
		// its own clock.
		if (isCovered && !cover) {
			requestAnimationFrame(() => seen.played.push(Date.now()));
		}
		isCovered = cover !== null;
		for (const node of changes.flatMap((change) => [...change.addedNodes])) {
			const text = node.textContent ?? "";
			// `||=` keeps the first moment; later messages with the same words change nothing.
			seen.start ||= text.startsWith("Loading scene") ? Date.now() : 0;
			seen.loaded ||= text.startsWith("Scene loaded") ? Date.now() : 0;
		}
	}).observe(document, { subtree: true, childList: true });
}

/** Milliseconds from a moment of the user until the next game is seen. */
async function measureGame(page, act) {
	// Counted before acting, so that even a game that appears at once is noticed as new.
	const count = await page.evaluate(() => globalThis.seen.played.length);
	const start = Date.now();
	await act();
	await page.waitForFunction((count) => globalThis.seen.played.length > count, count, { timeout: 120_000, polling: 50 });
	// Uses the moment the page noted, so polling only every 50 ms doesn't blur the result.
	const time = (await page.evaluate(() => globalThis.seen.played.at(-1))) - start;
	await setTimeout(1000);
	return time;
}

export default async function benchPlay(report) {
	const build = await buildApplication();
	const folder = mkdtempSync(join(tmpdir(), "korvale-play-"));
	const project = join(folder, "project");
	try {
		const { makeLargeScene } = await importTypescript("tests/support/make-large-scene.ts");
		await makeLargeScene(project, meshes);
		// Both this and the next call rewrite the mesh files, so the scene has to be there first.
		attachScripts(project);
		nameFiles(project);
		const { page, end } = await openEditor(build, folder);
		try {
			await page.getByRole("button", { name: "Trust project" }).click({ timeout: 60_000 });
			const play = page.getByRole("button", { name: "Play", exact: true });
			const whenReady = () =>
				page.waitForFunction(() => !document.querySelector("button:has(.lucide-play)")?.disabled, undefined, { timeout: 300_000 });
			await whenReady();
			// Takes effect only from the next load on, which is why the scene is opened again by
			// reloading.
			await page.addInitScript(watchPage);
			const loads = [];
			for (let round = 0; round < rounds; round++) {
				await page.reload();
				await page.waitForFunction(() => globalThis.seen?.loaded, undefined, { timeout: 120_000, polling: 50 });
				loads.push(await page.evaluate(() => globalThis.seen.loaded - globalThis.seen.start));
			}
			await whenReady();
			const plays = [];
			const changes = [];
			for (let round = 0; round <= rounds; round++) {
				plays.push(await measureGame(page, () => play.click()));
				// Written while the game runs, with a new speed each round, since the same text
				// would be no change.
				changes.push(await measureGame(page, () => writeScript(project, 0, round + 1)));
				await page.getByRole("button", { name: "Stop", exact: true }).click();
				await play.waitFor();
			}
			await takeEditor(page);
			const afterMoves = [];
			for (let round = 0; round < rounds; round++) {
				// Goes there and back by turns, so each round finds the files where the last one
				// left them. The move itself is not in the time, only the game after it.
				await moveUsedFiles(page, ...(round % 2 === 0 ? ["from", "to"] : ["to", "from"]));
				afterMoves.push(await measureGame(page, () => play.click()));
				await page.getByRole("button", { name: "Stop", exact: true }).click();
				await play.waitFor();
			}
			if (process.env.KORVALE_BENCH_DETAILS) console.log({ loads, plays, changes, afterMoves });
			// The first game writes what later ones find.
			const again = median(plays.slice(1));
			report("play 2,000 meshes again, of opening the scene", again / median(loads), 2);
			// Divided by the time of playing again: 1 s after a change and 2 s for playing again
			// give 0.5.
			report("play after a change of its code, of that", median(changes) / again, 0.6);
			report("play right after its 2,000 files have moved, of that", median(afterMoves) / again, 1.5);
		} finally {
			// The inner `finally` runs first, so the editor has ended before its folder is
			// deleted.
			await end();
		}
	} finally {
		// Tries again for a while, since files can stay locked for a moment after a program ends.
		rmSync(folder, { recursive: true, force: true, maxRetries: 10, retryDelay: 100 });
	}
}
