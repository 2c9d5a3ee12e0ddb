import { execFileSync } from "node:child_process";
import { rmSync, statSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import type { PointLight, Scene } from "korvale";
import { beforeEach, expect, test, vi } from "vitest";
import { shell } from "../../../tests/support/file-shell.ts";
import { startWithSceneFolder } from "../../../tests/support/scene-folder.ts";
import { pull, pullMeanwhile, startTwoClones } from "../../../tests/support/two-clones.ts";
import { isProjectTrusted } from "../../tools/project-trust.ts";
import { diffFiles, offerSaveAnyway } from "./git.ts";

vi.mock("desktop-shell/page", () => import("../../../tests/support/file-shell.ts"));
vi.mock("../progress.tsx", () => import("../../../tests/support/progress.ts"));
vi.mock("../../tools/project-trust.ts", () => ({ isProjectTrusted: vi.fn() }));

startWithSceneFolder();
beforeEach(() => void vi.mocked(isProjectTrusted).mockResolvedValue(true));

const getTorch = (scene: Scene) => scene.getLightById("torch") as PointLight; // the fixture has it

test.each([
	["runs already", true, "files.claim"],
	["runs already, in a project that isn't trusted", false, "files.claim"],
	["begins when the saved files are put in place", true, "files.rename"],
])("a save during a long pull keeps what both have made: the pull %s", async (_, isTrusted, operation) => {
	vi.mocked(isProjectTrusted).mockResolvedValue(isTrusted);
	const [mine, theirs] = await startTwoClones();
	const { scene, save } = await mine.open();
	mine.git("config", "filter.slow.smudge", "touch .git/at-work; sleep 0.7; cat");
	writeFileSync(join(theirs.folder, ".gitattributes"), "*.wav filter=slow");
	theirs.commit();
	pull(mine);
	writeFileSync(join(theirs.folder, "assets/birds.wav"), "a long song");
	await theirs.edit((scene) => Object.assign(getTorch(scene), { intensity: 0.25 }));

	getTorch(scene).range = 50;
	let pulled: Promise<boolean> | undefined;
	shell.beforeChange = (present) => {
		if (present === operation && !pulled) {
			pulled = pullMeanwhile(mine);
			execFileSync("sh", ["-c", "until [ -e .git/at-work ]; do sleep 0.01; done"], { cwd: mine.folder });
		}
	};
	expect(await save()).toBe(true);
	expect(await pulled).toBe(true);
	expect(await mine.read("lights/torch.json")).toMatchObject({ intensity: 0.25, range: 50 });
});

test("a short pull between two steps of a save takes nothing from either", async () => {
	const [mine, theirs] = await startTwoClones();
	const { scene, save } = await mine.open();
	for (const [round, step] of ["files.claim", "files.write", "files.link", "files.rename"].entries()) {
		const own = { intensity: 0.5 + round, range: 50 + round };
		await theirs.edit((scene) => Object.assign(getTorch(scene), { intensity: own.intensity }));
		getTorch(scene).range = own.range;
		shell.beforeChange = (operation) => {
			if (operation === step) {
				shell.beforeChange = () => {};
				pull(mine);
			}
		};
		expect(await save()).toBe(true);
		expect(await mine.read("lights/torch.json"), step).toMatchObject(own);
		mine.commit();
		pull(theirs);
	}
}, 100_000);

test("if git's lock stays, nothing is written, unless the user says that no git is at work", async () => {
	const [mine] = await startTwoClones();
	const { scene, save } = await mine.open();
	getTorch(scene).range = 50;
	const lock = join(mine.folder, ".git/index.lock");
	writeFileSync(lock, "");
	const start = Date.now();
	const clock = vi.spyOn(Date, "now").mockImplementation(() => start + performance.now() * 100);
	const error = await save().catch((error) => error);
	clock.mockRestore();
	expect(mine.git("status", "--short")).toBe("");
	const { action } = offerSaveAnyway(error, () => {}) as { action: { label: string; onClick(): void } };
	expect(action.label).toBe("Save Anyway");
	action.onClick();
	expect(await save()).toBe(true);
	rmSync(lock);
	expect(await mine.read("lights/torch.json")).toMatchObject({ range: 50 });
});

test("the editor's own look at changed files leaves git's index alone: a merge would fail if it met its lock", async () => {
	const [mine] = await startTwoClones();
	const getDate = () => statSync(join(mine.folder, ".git/index")).mtimeMs;
	const date = getDate();
	await mine.change("lights/torch.json", (text) => text); // its date alone makes git refresh the index
	await mine.change("config.json", (text) => `${text}\n`);
	expect(await diffFiles(mine.folder, ["--name-only"])).toBe("assets/main.scene/config.json\n");
	expect(getDate()).toBe(date);
});
