/*
 * Checks when a save has to ask about git first, and what ends up on the disk after each answer.
 * The tests work on clones with a git folder of their own, while the dialogs and the project's
 * trust are mocks whose answers each test chooses. Each test sets the editor's projectPath after
 * opening, because the questions derive the project's folder from it.
 */
import { rmSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { type Mesh, MeshBuilder, type PointLight, type Scene, type StandardMaterial } from "korvale";
import { beforeEach, expect, test, vi } from "vitest";
import { startWithSceneFolder, trouble } from "../../../tests/support/scene-folder.ts";
import { pull, startTwoClones } from "../../../tests/support/two-clones.ts";
import { isProjectTrusted } from "../../tools/project-trust.ts";
import { showConfirm, showSaveQuestion } from "../../ui/dialog.tsx";
import { toMaterialText } from "../material-files.ts";
import { showChangedFiles } from "../reload/returned.ts";
import { settleDiscarded } from "./discarded-changes.ts";
import { settleTwoVersions } from "./two-versions.ts";

// Vitest moves these calls above the imports, so the modules under test already get the
// replacements.
vi.mock("desktop-shell/page", () => import("../../../tests/support/file-shell.ts"));
vi.mock("../progress.tsx", () => import("../../../tests/support/progress.ts"));
vi.mock("../../tools/project-trust.ts", () => ({ isProjectTrusted: vi.fn() }));
vi.mock("../../ui/dialog.tsx", () => ({ showConfirm: vi.fn(), showSaveQuestion: vi.fn() }));
vi.mock("../reload/changed-images.ts", () => ({ reloadChangedImages: async () => 0, showReturnedImages: async () => {} }));

startWithSceneFolder();
beforeEach(() => {
	// Clearing forgets the calls but not the answers, so the trust that one test takes away has to
	// be given back here.
	vi.clearAllMocks();
	vi.mocked(isProjectTrusted).mockResolvedValue(true);
});

const getTorch = (scene: Scene) => scene.getLightById("torch") as PointLight; // the fixture has it
const getPaint = (scene: Scene) => scene.getMaterialById("paint") as StandardMaterial;

test.each([true, false])("what git has taken back is saved again if the user wants it (%s)", async (isWanted) => {
	const [mine] = await startTwoClones();
	const material = join(mine.folder, "assets/paint.material");
	writeFileSync(material, toMaterialText(getPaint((await mine.open()).scene)));
	mine.commit();
	// Opened again after the commit, because findDiscarded gives up when the tip is no longer the
	// one noted for the window's files.
	const { scene, editor, save, lines } = await mine.open();
	Object.assign(editor.state, { projectPath: join(mine.folder, "project.kvleditor") });
	// The edits touch a light's record, the scene's settings, a material file and geometry data,
	// since countAsEdited and rewriteMaterialFiles bring each back in a different way. The crate
	// below adds files that the commit doesn't have.
	getTorch(scene).range = 50;
	scene.fogDensity = 0.125;
	getPaint(scene).alpha = 0.5;
	const sphere = scene.getMeshById("sphere") as Mesh;
	sphere.setVerticesData(
		"position",
		sphere.getVerticesData("position")!.map((value) => 2 * value),
	);
	Object.assign(MeshBuilder.CreateBox("crate", {}, scene), { id: "crate" }).geometry!.id = "crate";
	// The elements are awaited from left to right, so the question is settled before the save, as
	// a save needs it.
	expect([await settleDiscarded(editor), await save()]).toEqual([true, true]);
	expect(showSaveQuestion).not.toHaveBeenCalled();
	// Staging lets write-tree keep the saved state without a commit, so the tip stays. It also
	// makes the hard reset delete the crate's files, which it would leave alone if they were
	// untracked.
	mine.git("add", "-A");
	const saved = mine.git("write-tree");
	mine.git("reset", "-q", "--hard");
	await showChangedFiles(editor); // the window gets the focus

	vi.mocked(showSaveQuestion).mockResolvedValue(isWanted);
	// Refusing gives true as well: only null, a cancelled dialog, stops the save.
	expect([await settleDiscarded(editor), await save()]).toEqual([true, true]);
	expect(showSaveQuestion).toHaveBeenCalledOnce();
	mine.git("add", "-A");
	if (isWanted) {
		// Compares the files with the tree of the first save. Without the add above, the crate's
		// files would count as deleted.
		expect(mine.git("diff", "--name-only", saved)).toBe("");
		expect(trouble(lines)).toEqual([]);
	} else {
		expect((await mine.read("lights/torch.json")).range).not.toBe(50);
	}
});

test("a colleague's changes are no question, but a notice when the window gets the focus, one for each pull", async () => {
	const [mine, theirs] = await startTwoClones();
	const { editor, lines } = await mine.open();
	Object.assign(editor.state, { projectPath: join(mine.folder, "project.kvleditor") });
	// The intensity is 0.25, then 0.5, so each pull brings a change. The second look after a pull
	// must add no line: one warning in all after the first pull, two after the second.
	for (let pulls = 1; pulls <= 2; pulls++) {
		await theirs.edit((scene) => Object.assign(getTorch(scene), { intensity: pulls / 4 }));
		pull(mine);
		await showChangedFiles(editor);
		await showChangedFiles(editor);
		expect(trouble(lines)).toEqual(Array(pulls).fill(expect.stringMatching(/^warn: Others have changed this scene/)));
	}
	expect(await settleDiscarded(editor)).toBe(true);
	expect(showSaveQuestion).not.toHaveBeenCalled();
});

test("where git can't be asked, a save of files with two versions asks first, and says what would keep both", async () => {
	const [mine, theirs] = await startTwoClones();
	await theirs.edit((scene) => Object.assign(getTorch(scene), { intensity: 0.25 }));
	await mine.edit((scene) => Object.assign(getTorch(scene), { range: 50 }));
	const open = await mine.open();
	// Both sides have changed the torch's record, so the pull stops at a conflict.
	expect(() => pull(mine)).toThrow();
	vi.mocked(isProjectTrusted).mockResolvedValue(false);
	vi.mocked(showConfirm).mockResolvedValue(false);
	// One window was open before the conflict and still has its own version; the other one reads
	// the folder with the conflict in it.
	for (const { editor } of [open, await mine.open()]) {
		Object.assign(editor.state, { projectPath: join(mine.folder, "project.kvleditor") });
		expect(await settleTwoVersions(editor)).toBe(false);
		expect(showConfirm).toHaveBeenLastCalledWith(expect.anything(), expect.stringMatching(/Torch.*trust this project/), expect.anything());
	}
	rmSync(join(mine.folder, ".git"), { recursive: true });
	// The mocked dialog would still refuse, so true means that nothing is asked where there is no
	// git folder.
	expect(await settleTwoVersions(open.editor)).toBe(true);
});

test("where git fails, a save keeps what others have changed, and isn't refused", async () => {
	const [mine] = await startTwoClones();
	const { editor, save } = await mine.open();
	Object.assign(editor.state, { projectPath: join(mine.folder, "project.kvleditor") });
	await mine.change("lights/torch.json", (text) => text.replace(/"range": [^,]*/, '"range": 50'));
	// Git can't read this index. settleDiscarded takes the failure for "nothing discarded" and
	// lets the save go on, which must then keep the range of 50 by itself.
	writeFileSync(join(mine.folder, ".git/index"), "damaged");
	expect([await settleDiscarded(editor), await save()]).toEqual([true, true]);
	expect((await mine.read("lights/torch.json")).range).toBe(50);
});
