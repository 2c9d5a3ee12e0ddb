// What lies or has happened beside a scene hardly matters to those who open and save it.
import { execFileSync } from "node:child_process";
import { cpSync, mkdtempSync, realpathSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { importTypescript } from "../scripts/run-typescript.mjs";
import { withPage } from "./drawing/with-page.mjs";

/**
 * Rounds that count. The loop in compare runs from 0 to 5, which makes six passes.
 */
const rounds = 5;

/**
 * Runs git in the folder and throws when it fails. Name and address come with the call, so that a
 * commit needs no settings of the machine, and gc.auto=0 keeps git from tidying up by itself in
 * the midst of a measurement. `input` goes to its standard input.
 */
const git = (cwd, args, input) =>
	execFileSync("git", ["-c", "user.name=Bench", "-c", "user.email=bench@localhost", "-c", "gc.auto=0", ...args], { cwd, input });

/** Each changes one of 1,000 files. */
function commitOften(project, count) {
	git(project, ["init", "-q", "-b", "main"]);
	// Commits lie a minute apart and end a minute before now: with 10 of them the first is 600
	// seconds old and the last 60.
	const start = Math.floor(Date.now() / 1000) - count * 60;
	const commits = Array.from({ length: count }, (_, index) => {
		const content = `version ${index}`;
		const date = `Bench <bench@localhost> ${start + index * 60} +0000`;
		// fast-import reads as many bytes as `data` names. The length in characters will do here,
		// as the content is plain ASCII: "version 12" gives 10. Past 1,000 commits the file names
		// repeat, so 10,000 commits change each file ten times.
		const change = `M 100644 inline assets/notes/${index % 1000}.txt\ndata ${content.length}\n${content}\n`;
		return `commit refs/heads/main\ncommitter ${date}\ndata 4\nWork\n${change}`;
	});
	// One stream instead of thousands of processes. It writes history alone and leaves the index
	// and the working folder as they were.
	git(project, ["fast-import", "--quiet"], `${commits.join("\n")}\n`);
	// Fills the index from the new history. Without this and the checkout after it, `add -A` would
	// take the notes for deleted and commit that.
	git(project, ["reset", "-q"]);
	git(project, ["checkout", "-q", "--", "assets/notes"]);
	git(project, ["add", "-A"]);
	git(project, ["commit", "-q", "-m", "Scene"]);
}

/**
 * Serves compare as `prepare`. The text differs from call to call, as "open 1" and "save 1" do,
 * because git refuses a commit without changes and the error would end the benchmark.
 */
function commitOne(project, round) {
	writeFileSync(join(project, "assets/round.txt"), `${round}`);
	git(project, ["add", "-A"]);
	git(project, ["commit", "-q", "-m", "Round"]);
}

/** Runs in a page: a game's frame with one moving box among a hundred, without a menu and under one of 200 controls. */
const framesPage = `
	import { Engine, FreeCamera, HemisphericLight, MeshBuilder, Scene, Vector3 } from "korvale";
	import { AdvancedDynamicTexture, Text } from "korvale-gui";
	import { median } from "./bench/median.mjs";
	async function openGame(controls) {
		const engine = new Engine(Object.assign(document.createElement("canvas"), { width: 64, height: 64 }));
		await engine.initialize();
		const scene = new Scene(engine);
		new FreeCamera("camera", new Vector3(0, 0, -50), scene);
		new HemisphericLight("sky", new Vector3(0, 1, 0), scene);
		const boxes = Array.from({ length: 100 }, (_, index) => MeshBuilder.CreateBox("box " + index, { size: 1 }, scene));
		const { root } = AdvancedDynamicTexture.CreateFullscreenUI("menu", true, scene);
		for (let index = 0; index < controls; index++) {
			root.add(new Text("entry " + index, "Entry")).top = index;
		}
		return () => {
			const start = performance.now();
			boxes[0].position.x += 0.01;
			engine.beginFrame();
			scene.render();
			engine.endFrame();
			return performance.now() - start;
		};
	}
	window.compareFrames = async () => {
		const games = [await openGame(0), await openGame(200)];
		const times = games.map(() => []);
		for (let frame = 0; frame < 300; frame++) {
			for (const [index, draw] of games.entries()) {
				const time = draw();
				frame >= 50 && times[index].push(time);
			}
			await new Promise((resolve) => setTimeout(resolve));
		}
		return times.map(median);
	};
`;

export default async function benchGrowth(report) {
	await withPage({ stdin: { contents: framesPage, resolveDir: process.cwd() } }, async (page) => {
		// The order is that of the games in the page: first the one without controls, then the one
		// with 200.
		const [without, under] = await page.evaluate(() => window.compareFrames());
		if (process.env.KORVALE_BENCH_DETAILS) console.log({ without, under });
		report("a frame under an unchanged menu of 200 controls, against an empty one", under / without, 1.5);
	});

	// Resolves links in the path of the temporary folder, which is one on macOS, so that the paths
	// built on it are real ones.
	const folder = realpathSync(mkdtempSync(join(tmpdir(), "bench-growth-")));
	const own = await importTypescript("bench/growth/projects.ts");
	const toScene = (project) => join(project, "assets/large.scene");

	/** By turns, so that a busy moment hits all; the best of each. The first round is the first opening, and doesn't count. */
	const compare = async (projects, withSaves, prepare = () => {}) => {
		// Infinity gives way to the first time that counts, whatever it is.
		const best = projects.map(() => ({ open: Number.POSITIVE_INFINITY, save: Number.POSITIVE_INFINITY }));
		for (let round = 0; round <= rounds; round++) {
			for (const [index, project] of projects.entries()) {
				// Stands before the clock starts, so a commit made here adds nothing to the time
				// of opening.
				prepare(project, `open ${round}`);
				const start = performance.now();
				const editor = await own.openScene(project, toScene(project));
				const opened = performance.now();
				// Gathers the time of saving on top of `opened`, and leaves out what lies between:
				// opened at 500 and a save of 80 ms give 580, thus 80 at the end, however long the
				// commit took. Without saves the difference is 0.
				let saved = opened;
				if (withSaves) {
					// A value that changes from round to round, such as 0.02 in the second, gives
					// the save something new to write.
					editor.layout.preview.scene.fogDensity = round / 100;
					prepare(project, `save ${round}`);
					const before = performance.now();
					await own.save(editor, project, toScene(project));
					saved += performance.now() - before;
				}
				// Ends the editor before the next project is opened, so that editors don't pile up
				// over the rounds.
				own.end(editor);
				if (round > 0) {
					best[index].open = Math.min(best[index].open, opened - start);
					best[index].save = Math.min(best[index].save, saved - opened);
				}
			}
		}
		if (process.env.KORVALE_BENCH_DETAILS) console.log(best);
		return best;
	};

	// What waits for git alone keeps no process alive.
	const waiting = setInterval(() => {}, 1000);
	try {
		const [few, many] = [10, 50].map((count) => ({ count, project: join(folder, `${count} figures`) }));
		for (const { project, count } of [few, many]) {
			await own.makeFigures(project, count);
		}
		// Saves are left out here, so `save` is 0 in these results and must not be divided by.
		const [ten, fifty] = await compare([few.project, many.project], false);
		report("open 50 figures with 20 clips each, against 10", fifty.open / ten.open, 6);

		const names = ["alone", "materials", "scenes", "few commits", "commits"];
		const [alone, materials, scenes, young, old] = names.map((name) => join(folder, name));
		// Names both projects in one call, since a second call would replace the list of the
		// first.
		own.trust([young, old]);
		await own.makeLargeScene(alone, 1000);
		// Copies of one scene, so that the projects differ in nothing but what is put beside it
		// afterwards.
		for (const project of [materials, scenes, young, old]) {
			cpSync(alone, project, { recursive: true });
		}
		await own.makeMaterials(materials, 2000);
		await own.makeLargeScene(join(folder, "other"), 100);
		for (let index = 0; index < 100; index++) {
			// A scene is a folder, hence `recursive`. It is made once, outside the measured
			// projects, and copied under a hundred names.
			cpSync(toScene(join(folder, "other")), join(scenes, `assets/other${index}.scene`), { recursive: true });
		}
		commitOften(young, 10);
		commitOften(old, 10_000);

		// Results come in the order of the projects, so `large` lines up with the two names below.
		const [small, ...large] = await compare([alone, materials, scenes], true);
		for (const [index, name] of ["2,000 unused materials", "100 other scenes"].entries()) {
			report(`open a scene beside ${name}, against alone`, large[index].open / small.open, 1.5);
			report(`save an edit beside ${name}, against alone`, large[index].save / small.save, 1.5);
		}
		// Both projects get a fresh commit before an opening and before a save, so what is
		// compared is the length of the history behind it.
		const [short, long] = await compare([young, old], true, commitOne);
		report("open a scene after one more of 10,000 commits, of 10", long.open / short.open, 1.5);
		report("save it after one more of 10,000 commits, of 10", long.save / short.save, 1.5);
	} finally {
		// The interval would otherwise keep the process alive after the benchmark.
		clearInterval(waiting);
		rmSync(folder, { recursive: true, force: true });
	}
}
