/*
 * Runs randomly chosen renames, copies and saves on a project while the file shell breaks off at a
 * random change, then opens the project again from disk. Each picture's content holds its number,
 * so a check can follow a material's texture path and tell whether it still leads to the right
 * picture, whatever the file is called by then. A step that ends undisturbed leaves its window
 * open for the next one, so paths in memory are tested as well as those on disk.
 */
import { cpSync, existsSync, mkdirSync, readdirSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { MeshBuilder, type PBRMaterial, PBRMaterial as Surface, Texture } from "korvale";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { shell } from "../../../tests/support/file-shell.ts";
import { createRandom } from "../../../tests/support/random-edits.ts";
import { createSceneEditor } from "../../../tests/support/scene-editor.ts";
import { project, scenePath, startWithSceneFolder, trouble } from "../../../tests/support/scene-folder.ts";
import { projectConfiguration } from "../../tools/project-configuration.ts";
import { AssetCopier } from "../asset-copier.ts";
import { finishReplacements } from "../drafts.ts";
import { loadScene } from "../load/scene.ts";
import { saveScene } from "../save/scene.ts";
import { freeNames, moveAssetsNow } from "./move-assets.ts";
import { waitForRewriting } from "./rewrite-references.ts";

vi.mock("desktop-shell/page", () => import("../../../tests/support/file-shell.ts"));
vi.mock("../progress.tsx", () => import("../../../tests/support/progress.ts"));

const count = 6;
/**
 * A name may also lead out of the folder: "../src/assets/pictures" ends up in src/assets/pictures.
 */
const inAssets = (name: string) => join(project(), "assets", name);

startWithSceneFolder();
beforeEach(() => {
	projectConfiguration.path = join(project(), "project.kvleditor");
	writeFileSync(projectConfiguration.path, "{}");
});
afterEach(() => {
	projectConfiguration.path = null;
});

const createWindow = () => createSceneEditor({ projectPath: projectConfiguration.path, lastOpenedScenePath: scenePath() });

/** As an application does that starts after a crash. */
async function open() {
	// Has to be done before the scene is loaded, which would otherwise read files whose
	// replacement was cut short.
	await finishReplacements(project());
	const window = createWindow();
	await loadScene(window.editor, project(), scenePath());
	expect(trouble(window.lines)).toEqual([]);
	return window;
}

type Window = ReturnType<typeof createWindow>;

/** Images lie in one folder, which has one of two names, as each of them has. */
const findFolder = () => ["pictures", "images"].find((name) => existsSync(inAssets(name)))!;

/** Each object shows the image that was chosen for it, whatever that is called now. */
function check({ scene }: Window, done: string) {
	for (let index = 0; index < count; index++) {
		const { name } = (scene.getMaterialById(`material ${index}`) as PBRMaterial).albedoTexture!;
		const path = join(project(), name);
		// A missing file reads as "nothing" and fails with its name. The pattern also accepts
		// "picture 3, newer", the content after a folder was brought in.
		expect(existsSync(path) ? readFileSync(path, "utf8") : "nothing", `${name}, ${done}`).toMatch(new RegExp(`^picture ${index}\\b`));
	}
}

async function createProject() {
	const { editor, scene } = createWindow();
	mkdirSync(inAssets("pictures"));
	for (let index = 0; index < count; index++) {
		writeFileSync(inAssets(`pictures/p${index}.png`), `picture ${index}`);
		const material = new Surface(`Material ${index}`, scene);
		// The checks look materials up by this id, whose number is that of the picture.
		material.id = `material ${index}`;
		material.albedoTexture = new Texture(`assets/pictures/p${index}.png`, scene);
		MeshBuilder.CreateBox(`Box ${index}`, {}, scene).material = material;
	}
	expect(await saveScene(editor, project(), scenePath())).toBe(true);
	cpSync(scenePath(), inAssets("other.scene"), { recursive: true });
	// The website's own pictures have the same names, and a material lies beside the assets.
	cpSync(inAssets("pictures"), join(project(), "src/assets/pictures"), { recursive: true });
	mkdirSync(join(project(), "materials"));
	writeFileSync(join(project(), "materials/first.material"), JSON.stringify({ albedoTexture: { name: "assets/pictures/p0.png" } }));
}

/**
 * More crashes or another seed can be set from outside to search further. The seed feeds the
 * choice of steps, of files and of the change at which the shell ends.
 */
const kills = Number(process.env["KORVALE_KILLS"] ?? 10);
const seed = Number(process.env["KORVALE_SEED"] ?? 1);

test(`after ${kills} crashes in moves there and back, and in folders brought in over others, every object finds its picture`, async () => {
	await createProject();
	const random = createRandom(seed);
	// Replaced after each crash. The steps read this variable when they run, so they work on the
	// newest window.
	let window = await open();

	const move = async (from: string, to: string) =>
		expect(await moveAssetsNow(window.editor, [{ from: inAssets(from), to: inAssets(to) }])).toEqual([]);
	const renameIn = (folder: string) => {
		const name = random.pick(readdirSync(inAssets(folder)).filter((name) => !name.startsWith(".")));
		// Only the first letter changes, there and back: p3.png becomes q3.png, then p3.png again.
		// The number has to stay, as it tells which picture belongs there.
		return move(`${folder}/${name}`, `${folder}/${name.startsWith("p") ? name.replace("p", "q") : name.replace("q", "p")}`);
	};
	const bringIn = async (name: string, fill: (folder: string) => void) => {
		const source = join(project(), "elsewhere", name);
		rmSync(source, { recursive: true, force: true });
		// Fills the source before the name in the project is freed, because a filler may still
		// read the folder that is there.
		fill(source);
		await freeNames(window.editor, [`assets/${name}`]);
		await new AssetCopier(project()).copy(source, inAssets(name));
	};
	const steps: Record<string, () => Promise<unknown>> = {
		"rename a picture": () => renameIn(findFolder()),
		"rename a picture of the website": () => renameIn("../src/assets/pictures"),
		"rename the folder": () => move(findFolder(), findFolder() === "pictures" ? "images" : "pictures"),
		"bring in the folder": () =>
			bringIn(findFolder(), (source) => {
				mkdirSync(source, { recursive: true });
				for (const name of readdirSync(inAssets(findFolder())).filter((name) => !name.startsWith("."))) {
					// Takes the number from the name, so q3.png gets "picture 3, newer" and still
					// counts as picture 3.
					writeFileSync(join(source, name), `picture ${name.replace(/\D/g, "")}, newer`);
				}
			}),
		"bring in a scene": () => bringIn("other.scene", (source) => cpSync(scenePath(), source, { recursive: true })),
		save: () => saveScene(window.editor, project(), scenePath()),
	};

	const done: string[] = [];
	// Counts crashes, not steps: a step that ends before its crash is due doesn't bring the end
	// nearer.
	for (let killed = 0; killed < kills; ) {
		const name = random.pick(Object.keys(steps));
		done.push(name);
		// In this one, there can't be two things of the same name.
		rmSync(shell.trash!, { recursive: true });
		mkdirSync(shell.trash!);
		// Somewhere from the 1st to the 60th change from now: after 100 changes, a pick of 0 gives
		// 101 and one of 59 gives 160.
		shell.endsAtChange = shell.changes + random.pick([...Array(60).keys()]) + 1;
		// Waiting for the rewriting is part of the work, so a crash can also hit after the step
		// itself has returned.
		const work = steps[name]!().then(() => waitForRewriting(project()));
		const isKilled = await Promise.race([work.then(() => false), shell.ended().then(() => true)]);
		// Comes before the project is opened again, which uses the same shell.
		shell.goOn();
		if (isKilled) {
			killed++;
			done.push("kill");
			window = await open();
		}
		// The list of steps in the message shows what led to a failure.
		check(window, `after ${done.join(", ")}`);
		expect(existsSync(inAssets("other.scene/config.json")), `after ${done.join(", ")}`).toBe(true);
	}
	expect(await saveScene(window.editor, project(), scenePath())).toBe(true);
	check(await open(), "after the last save");
	// This material belongs to no scene, so its path must have been followed in the file itself.
	const { albedoTexture } = JSON.parse(readFileSync(join(project(), "materials/first.material"), "utf8"));
	expect(readFileSync(join(project(), albedoTexture.name), "utf8")).toMatch(/^picture 0\b/);
	expect(existsSync(inAssets(".assets-cache.json"))).toBe(false);
}, 300_000);
