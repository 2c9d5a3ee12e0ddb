// Linked scenes against the same meshes in one scene, and the packing of a project against reading and writing its files.
import { cpSync, mkdtempSync, rmSync } from "node:fs";
import { mkdir, readdir, readFile, writeFile } from "node:fs/promises";
import { tmpdir } from "node:os";
import { dirname, join } from "node:path";
import sharp from "sharp";
import { importTypescript } from "../scripts/run-typescript.mjs";

const rounds = 3;
/**
 * With 5 links the holding scene has 1000 meshes of its own and 5 times 1000 linked ones, so the
 * scene without links is made with 1000 * (5 + 1) = 6000.
 */
const meshes = 1000;
const links = 5;
const scenes = 10;
const newMeshes = 1500;
const pictures = 200;

/** The best of a few: whatever else the machine does only adds. */
async function measure(work) {
	let best = Number.POSITIVE_INFINITY;
	for (let round = 0; round < rounds; round++) {
		const start = performance.now();
		// The work may answer a function that undoes what it did. It is called after the time is
		// taken, so it isn't counted. Anything other than null or undefined must be callable here.
		const clean = await work(round);
		best = Math.min(best, performance.now() - start);
		await clean?.();
	}
	return best;
}

/** What packing can't do without: every file is read and parsed, and as much is written. */
async function readAndWrite(assets, target) {
	const entries = await readdir(assets, { recursive: true, withFileTypes: true });
	const files = entries.filter((entry) => entry.isFile()).map((entry) => join(entry.parentPath, entry.name));
	// All workers below draw from this one iterator, so each file is handed out once, and a worker
	// that finishes early takes the next one.
	const next = files.values();
	const work = async () => {
		for (const file of next) {
			const bytes = await readFile(file);
			const content = file.endsWith(".json") ? JSON.stringify(JSON.parse(bytes.toString()), null, 4) : bytes;
			// The slice keeps the path below the assets folder: with assets "/a/assets", the file
			// "/a/assets/large.scene/x.json" becomes "/large.scene/x.json" and lands under the
			// target in the same place.
			const copy = join(target, file.slice(assets.length));
			// Recursive creation doesn't fail on a folder that exists, which matters because
			// several workers may ask for the same one at once.
			await mkdir(dirname(copy), { recursive: true });
			await writeFile(copy, content);
		}
	};
	await Promise.all(Array.from({ length: 64 }, work));
}

/** Images as photographs are: no two parts alike. */
async function writePictures(folder, count) {
	await mkdir(folder, { recursive: true });
	const noise = { type: "gaussian", mean: 128, sigma: 40 };
	// The picture is encoded once and the same bytes are written under every name, so making the
	// files costs little beside packing them.
	const picture = await sharp({ create: { width: 1024, height: 1024, channels: 3, noise } })
		.jpeg()
		.toBuffer();
	await Promise.all(Array.from({ length: count }, (_, index) => writeFile(join(folder, `picture ${index}.jpg`), picture)));
}

/**
 * For work whose first run differs from later ones, or that the caller repeats itself; `measure`
 * would mix such runs.
 */
async function measureOnce(work) {
	const start = performance.now();
	await work();
	return performance.now() - start;
}

export default async function bench(report) {
	const folder = mkdtempSync(join(tmpdir(), "bench-projects-"));
	const { makeLargeScene } = await importTypescript("tests/support/make-large-scene.ts");
	const editor = await importTypescript("tests/support/linked-and-packed.ts");
	try {
		const [whole, linked, many] = ["whole", "linked", "many"].map((name) => join(folder, name));
		await makeLargeScene(whole, meshes * (links + 1));
		await makeLargeScene(linked, meshes);
		const holder = join(linked, "assets/holder.scene");
		// The holder starts as a copy of the scene it will link to, so it has 1000 meshes of its
		// own before the links are added.
		cpSync(join(linked, "assets/large.scene"), holder, { recursive: true });
		const first = await editor.openScene(linked, holder);
		await editor.linkScene(first, join(linked, "assets/large.scene"), links);
		// The links must be saved before the holder is opened again below, because each opening
		// starts from the project's files.
		await editor.save(first, linked, holder);
		editor.end(first);

		// Answers the editor of the last round beside the best time, so that the saves below can
		// go on with an open scene.
		const open = async (project, scenePath) => {
			let opened;
			const time = await measure(async () => {
				opened = await editor.openScene(project, scenePath);
				return () => {};
			});
			return { opened, time };
		};
		const one = await open(whole, join(whole, "assets/large.scene"));
		const five = await open(linked, holder);
		report(`open ${links} links to ${meshes} meshes, against a scene that holds them`, five.time / one.time, 1.5);

		const alone = join(linked, "assets/alone.scene");
		cpSync(holder, alone, { recursive: true });
		// Without its links this copy still has the holder's own meshes, so the two saves differ
		// by the links alone.
		rmSync(join(alone, "sceneLinks"), { recursive: true });
		const saves = [
			{ window: five.opened, scenePath: holder, time: Number.POSITIVE_INFINITY },
			{ window: await editor.openScene(linked, alone), scenePath: alone, time: Number.POSITIVE_INFINITY },
		];
		// In turn: whichever came first would pay for the code's first runs.
		for (let round = 0; round < 2 * rounds; round++) {
			for (const save of saves) {
				// The value changes from round to round, 0, 0.01 and so on up to 0.05, so that the
				// scene differs from the one saved before.
				save.window.layout.preview.scene.fogDensity = round / 100;
				save.time = Math.min(save.time, await measureOnce(() => editor.save(save.window, linked, save.scenePath)));
			}
		}
		report("save an edit beside these links, against none", saves[0].time / saves[1].time, 1.5);

		await makeLargeScene(many, meshes);
		// Counting starts at 1 because large.scene itself is the first: nine copies make ten
		// scenes.
		for (let number = 1; number < scenes; number++) {
			cpSync(join(many, "assets/large.scene"), join(many, `assets/large${number}.scene`), { recursive: true });
		}
		const reference = await measure((round) => readAndWrite(join(many, "assets"), join(folder, `copy${round}`)));
		// The output is removed after each round, outside the measured time, so that no round
		// finds the files of the one before.
		const packing = await measure(async () => {
			await editor.pack(many);
			return () => rmSync(join(many, "public"), { recursive: true });
		});
		report(`pack ${scenes} scenes of ${meshes} meshes, against reading and writing their files`, packing / reference, 3);
		// The cleanup of the last round took the output away, so it has to be packed once more
		// before repeated packing can be measured.
		await editor.pack(many);
		report("pack these scenes again, of the first time", (await measure(() => editor.pack(many))) / packing, 1 / 5);

		// All of it lies on the disk when the save is done: a power cut must not empty new files.
		const saving = await measure((round) => makeLargeScene(join(folder, `new${round}`), newMeshes));
		// Reads what the first round of the saving above left in new0, so it can't run before
		// that.
		const copying = await measure((round) => readAndWrite(join(folder, "new0/assets"), join(folder, `new copy${round}`)));
		report(`save ${newMeshes} new meshes, against reading and writing their files`, saving / copying, 5);

		const illustrated = join(folder, "illustrated");
		await makeLargeScene(illustrated, 10);
		await writePictures(join(illustrated, "assets/pictures"), pictures);
		const packOptimized = () => editor.pack(illustrated, { optimize: true });
		// Measured once and before the others: only this run finds a project that was never
		// packed, and the runs after it are compared with it.
		const firstPacking = await measureOnce(packOptimized);
		report(`pack ${pictures} optimized pictures again, of the first time`, (await measure(packOptimized)) / firstPacking, 1 / 5);
	} finally {
		rmSync(folder, { recursive: true, force: true });
	}
}
