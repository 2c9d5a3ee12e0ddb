// The user's agent in its panel: how soon it says something, and what it costs each frame while it works.
import { chmodSync, copyFileSync, mkdirSync, mkdtempSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { setTimeout } from "node:timers/promises";
import { spawn } from "node-pty";
import { buildApplication } from "../scripts/build.mjs";
import { importTypescript } from "../scripts/run-typescript.mjs";
import { openEditor } from "./application/open-editor.mjs";
import { takeEditor } from "./application/take-editor.mjs";
import { median } from "./median.mjs";

/**
 * Each round measures one bare start and one in the panel, by turns, so that a machine that grows
 * slower or warmer during the run weighs on both lists alike.
 */
const rounds = 7;
/**
 * Length of each frame measurement. The pace of the file copies derives from it too, so the
 * copying stretches along when this changes.
 */
const seconds = 6;
/** Says "ready", and draws its whole screen twenty times a second once a key was pressed. */
const agent = `#!/usr/bin/env node
if (process.argv[2] === "--version") {
	console.log("2.1.283 (Claude Code)");
	process.exit();
}
process.stdin.setRawMode(true);
console.log("ready");
process.stdin.once("data", () => {
	let frame = 0;
	setInterval(() => {
		const line = (row) => String.fromCharCode(65 + ((frame + row) % 26)).repeat(process.stdout.columns - 1);
		process.stdout.write("\\x1b[H" + Array.from({ length: process.stdout.rows - 1 }, (_, row) => "\\x1b[3" + (row % 8) + "m" + line(row)).join("\\r\\n"));
		frame++;
	}, 50);
});
`;

/**
 * Resolves with the output as soon as "ready" is in it, and kills the program then; a program that
 * never says it resolves by exiting. The exit that follows a kill calls resolve a second time,
 * which a settled promise ignores.
 */
const run = (program, args, env) =>
	new Promise((resolve) => {
		const child = spawn(program, args, { env, cwd: env.HOME });
		let output = "";
		child.onData((text) => {
			// A terminal may hand over its text in pieces, so the word is looked for in all of the
			// output so far and not in the latest piece.
			output += text;
			if (/ready/.test(output)) {
				child.kill();
				resolve(output);
			}
		});
		child.onExit(() => resolve(output));
	});

/** The same programs without an editor. */
async function startBare(home) {
	const env = { ...process.env, HOME: home };
	const program = join(home, ".local/bin/claude");
	const start = performance.now();
	// The three starts wait for each other, so their times add up: a login shell that looks up the
	// command, the agent asked for its version, which exits by itself, and the agent proper, which
	// run kills at "ready".
	await run("/bin/sh", ["-ilc", "command -v claude"], env);
	await run(program, ["--version"], env);
	await run(program, [], env);
	return performance.now() - start;
}

/** Runs in the page. */
async function startInPanel() {
	const panel = document.querySelector("[data-testid=assistant]");
	const start = performance.now();
	panel.querySelector("[title='New conversation']").click();
	// The panel still shows the previous conversation, which is running and has said "ready".
	// Without first waiting for "searching", the loop below could end at once and measure nothing.
	while (panel.dataset.status !== "searching") {
		await new Promise(requestAnimationFrame);
	}
	while (panel.dataset.status !== "running" || !panel.textContent.includes("ready")) {
		await new Promise(requestAnimationFrame);
	}
	return performance.now() - start;
}

/** Runs in the page: milliseconds a frame takes while the camera moves. */
async function measureFrames(seconds) {
	const { camera, engine } = window.benchEditor.layout.preview;
	// The average rests on the renderer's own count and not on the passes of the loop: 6,000 ms in
	// which the counter rises by 300 make 20 ms a frame.
	const { frameCount } = engine.renderer;
	const start = performance.now();
	while (performance.now() - start < seconds * 1000) {
		camera.rotation.y += 0.01;
		await new Promise(requestAnimationFrame);
	}
	return (performance.now() - start) / (engine.renderer.frameCount - frameCount);
}

export default async function benchAssistant(report) {
	const build = process.env.KORVALE_BUILD ?? (await buildApplication());
	const folder = mkdtempSync(join(tmpdir(), "korvale-assistant-"));
	mkdirSync(join(folder, ".local/bin"), { recursive: true });
	// This folder is the HOME of the bare starts, and startBare looks for the agent at this very
	// path. The script begins with a line that names its interpreter, so it needs the execute
	// permission set below to be started as a program.
	writeFileSync(join(folder, ".local/bin/claude"), agent);
	chmodSync(join(folder, ".local/bin/claude"), 0o755);
	const { makeLargeScene } = await importTypescript("tests/support/make-large-scene.ts");
	await makeLargeScene(join(folder, "project"), 2000);
	const { page, end } = await openEditor(build, folder, { SHELL: "/bin/sh" });
	try {
		await page.getByRole("button", { name: "Trust project" }).click({ timeout: 120_000 });
		await page.getByText("Scene loaded and editor is ready.").waitFor({ state: "attached", timeout: 120_000 });
		// The condition takes no argument, but the options come third, hence the undefined in
		// between.
		await page.waitForFunction(() => !document.querySelector("button:has(.lucide-play)")?.disabled, undefined, { timeout: 120_000 });
		await takeEditor(page);
		await page.evaluate(() => window.benchEditor.setState({ enableExperimentalFeatures: true }));
		await page.evaluate(() => window.benchEditor.setAssistantOpen(true));
		// The first conversation has to be running before the rounds begin, because startInPanel
		// waits for the status to leave that state and come back to it.
		await page.getByTestId("assistant").getByText("ready").waitFor({ timeout: 30_000 });
		const [inPanel, bare] = [[], []];
		for (let round = 0; round < rounds; round++) {
			bare.push(await startBare(folder));
			inPanel.push(await page.evaluate(startInPanel));
		}
		if (process.env.KORVALE_BENCH_DETAILS) console.log({ inPanel, bare });
		report('from "New conversation" to the agent\'s first line, of the same programs alone', median(inPanel) / median(bare), 2);

		// Lets the last start of the rounds die down, so that it doesn't burden the silent
		// measurement.
		await setTimeout(2000);
		const silent = await page.evaluate(measureFrames, seconds);
		// Until now the agent has printed one line and waits for input. The first key starts its
		// timer, and from then on it redraws its whole screen every 50 ms.
		await page.getByTestId("assistant").locator("textarea").press("a");
		// Not awaited here: the page has to measure while the loop below copies files. Awaiting it
		// at once would start the copies only after the measurement.
		const working = page.evaluate(measureFrames, seconds);
		const assets = join(folder, "project/assets/new");
		mkdirSync(assets, { recursive: true });
		for (let index = 0; index < 500; index++) {
			copyFileSync("assets/icon.png", join(assets, `${index}.png`));
			// 6 * 1000 / 600 is 10 ms, so 500 copies take at least 5 of the 6 seconds. The spare
			// second takes up the time of the copies themselves and late timers.
			await setTimeout((seconds * 1000) / 600);
		}
		const busy = await working;
		if (process.env.KORVALE_BENCH_DETAILS) console.log({ silent, busy });
		report("a frame with 2,000 meshes while the agent draws and writes 500 frames, beside a silent one", busy / silent, 1.3);
	} finally {
		// The editor ends before its folder goes, since it works in it. The retries help where
		// files are released a little late.
		await end();
		rmSync(folder, { recursive: true, force: true, maxRetries: 10, retryDelay: 100 });
	}
}
