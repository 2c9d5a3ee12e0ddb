import { MeshBuilder, type Scene, type StandardMaterial } from "korvale";
import { expect, test, vi } from "vitest";
import { startWithSceneFolder, trouble } from "../../../tests/support/scene-folder.ts";
import { Clone, pull, startTwoClones } from "../../../tests/support/two-clones.ts";

vi.mock("desktop-shell/page", () => import("../../../tests/support/file-shell.ts"));
vi.mock("../progress.tsx", () => import("../../../tests/support/progress.ts"));
vi.mock("../../tools/project-trust.ts", () => ({ isProjectTrusted: async () => true }));

startWithSceneFolder();

const getPaint = (scene: Scene) => scene.getMaterialById("paint") as StandardMaterial; // the fixture has it

/** One gives the material of the fixture's sphere another colour, the other another alpha, and both give it to a new mesh. */
async function paint(clone: Clone, id: string, change: (paint: StandardMaterial) => unknown) {
	await clone.edit((scene) => {
		change(getPaint(scene));
		Object.assign(MeshBuilder.CreateBox(id, {}, scene), { id, material: getPaint(scene) });
	});
}

test.each<[how: string, join: (mine: Clone, theirs: Clone) => unknown, scene?: string]>([
	["a merge", (mine) => pull(mine)],
	[
		"two merges",
		async (mine, theirs) => {
			pull(mine);
			await theirs.edit((scene) => Object.assign(scene, { fogDensity: 0.75 }));
			pull(mine);
		},
	],
	["git pull --rebase", (mine) => mine.git("pull", "-q", "--rebase", "origin", "main")],
	[
		"git stash pop",
		(mine) => {
			mine.git("reset", "-q", "HEAD^");
			mine.git("stash", "push", "-q", "--include-untracked");
			pull(mine);
			mine.git("stash", "pop", "-q");
		},
	],
	[
		"a merge with a renamed scene",
		(mine, theirs) => {
			theirs.git("mv", "assets/main.scene", "assets/town.scene");
			theirs.commit();
			// Git asks whether the new mesh belongs there, too.
			expect(() => pull(mine)).toThrow();
		},
		"assets/town.scene",
	],
])("after %s all meshes wear a material that has what both have changed", async (_, join, path) => {
	const [mine, theirs] = await startTwoClones();
	await paint(theirs, "their-box", ({ diffuseColor }) => diffuseColor.set(0, 0, 1));
	await paint(mine, "my-box", (paint) => Object.assign(paint, { alpha: 0.5 }));
	await join(mine, theirs);
	const clone = new Clone(mine.folder, path);
	const { scene, save, lines } = await clone.open();
	expect([getPaint(scene).diffuseColor.asArray(), getPaint(scene).alpha, trouble(lines)]).toEqual([[0, 0, 1], 0.5, []]);
	expect(await save()).toBe(true);
	for (const mesh of ["my-box", "their-box", "sphere"]) {
		expect((await clone.read(`meshes/${mesh}.json`)).materials).toMatchObject([{ diffuseColor: [0, 0, 1], alpha: 0.5 }]);
	}
});

test("a mesh that gets a material here gets the colour that a colleague has given it, though more meshes wear it since the same commit", async () => {
	const [mine, theirs] = await startTwoClones();
	const wear = (scene: Scene, id: string) => Object.assign(scene.getMeshById(id)!, { material: getPaint(scene) });
	await theirs.edit((scene) => {
		getPaint(scene).diffuseColor.set(0, 0, 1);
		wear(scene, "box");
	});
	await mine.edit((scene) => wear(scene, "skinned"));
	mine.git("pull", "-q", "--rebase", "origin", "main"); // as the last commit, this one counts where the versions contradict each other
	const { scene, lines } = await mine.open();
	expect([getPaint(scene).diffuseColor.asArray(), trouble(lines)]).toEqual([[0, 0, 1], []]);
});

test("where both have given a material another colour, the last one counts, and a notice names the material", async () => {
	const [mine, theirs] = await startTwoClones();
	await paint(theirs, "their-box", ({ diffuseColor }) => diffuseColor.set(0, 0, 1));
	await paint(mine, "my-box", ({ diffuseColor }) => diffuseColor.set(0, 1, 0));
	expect(() => pull(mine)).toThrow();
	const { scene, lines } = await mine.open();
	expect(getPaint(scene).diffuseColor.asArray()).toEqual([0, 1, 0]);
	expect(trouble(lines)).toContainEqual(expect.stringMatching(/different versions of the material "Paint".*that of "Ground" counts/));
});
