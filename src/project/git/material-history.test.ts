import { MeshBuilder, type Scene, StandardMaterial } from "korvale";
import { expect, test, vi } from "vitest";
import { startWithSceneFolder, trouble } from "../../../tests/support/scene-folder.ts";
import { Clone, pull, startTwoClones } from "../../../tests/support/two-clones.ts";

vi.mock("desktop-shell/page", () => import("../../../tests/support/file-shell.ts"));
vi.mock("../progress.tsx", () => import("../../../tests/support/progress.ts"));
vi.mock("../../tools/project-trust.ts", () => ({ isProjectTrusted: async () => true }));

startWithSceneFolder();

const getPaint = (scene: Scene) => scene.getMaterialById("paint") as StandardMaterial; // the fixture has it

const pullWithRebase = (clone: Clone) => clone.git("pull", "-q", "--rebase", "origin", "main");

/** Moves the last commit onto a colleague's work as if it had never been committed. */
function stashAndPull(clone: Clone) {
	clone.git("reset", "-q", "HEAD^");
	clone.git("stash", "push", "-q", "--include-untracked");
	pull(clone);
	clone.git("stash", "pop", "-q");
}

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
	["git pull --rebase", pullWithRebase],
	["git stash pop", stashAndPull],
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
	pullWithRebase(mine); // as the last commit, this one counts where the versions contradict each other
	const { scene, lines } = await mine.open();
	expect([getPaint(scene).diffuseColor.asArray(), trouble(lines)]).toEqual([[0, 0, 1], []]);
});

test("a material keeps the colour that it gets here, though a colleague clones its only mesh, which once had another one", async () => {
	const [mine, theirs] = await startTwoClones();
	await mine.edit((scene) => {
		for (const mesh of ["sphere", "ground"]) {
			scene.getMeshById(mesh)!.material = null;
		}
		scene.getMeshById("box")!.material = getPaint(scene);
	});
	pull(theirs);
	await theirs.edit((scene) => Object.assign(scene.getMeshById("box")!.clone("clone", null)!, { id: "clone" }));
	await mine.edit((scene) => getPaint(scene).diffuseColor.set(0, 0, 1));
	pull(mine);
	const { scene, lines } = await mine.open();
	expect([getPaint(scene).diffuseColor.asArray(), trouble(lines)]).toEqual([[0, 0, 1], []]);
});

test("a clone that isn't committed yet gets the colour that a colleague has given its original, which once had another material", async () => {
	const [mine, theirs] = await startTwoClones((scene) =>
		Object.assign(MeshBuilder.CreateBox("crate", {}, scene), { id: "crate", material: new StandardMaterial("tar", scene) }),
	);
	await mine.edit((scene) => {
		scene.getMeshById("crate")!.material = Object.assign(new StandardMaterial("Rust", scene), { id: "rust" });
	});
	theirs.git("pull", "-q", mine.folder, "main");
	await theirs.edit((scene) => (scene.getMaterialById("rust") as StandardMaterial).diffuseColor.set(0, 0, 1));
	const { scene, save } = await mine.open();
	Object.assign(scene.getMeshById("crate")!.clone("copy", null)!, { id: "copy" });
	expect(await save()).toBe(true);
	pull(mine);
	const opened = (await mine.open()).scene;
	expect((opened.getMeshById("copy")!.material as StandardMaterial).diffuseColor.asArray()).toEqual([0, 0, 1]);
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

test.each<[how: string, opener: 0 | 1, join: (clone: Clone) => unknown]>([
	["a merge", 0, pull],
	["the colleague's merge", 1, pull],
	["git pull --rebase", 0, pullWithRebase],
	["git stash pop", 0, stashAndPull],
])(
	"tiles keep their colour after %s in which one has painted bricks, and a colleague has given one of their walls tiles",
	async (_, opener, join) => {
		const clones = await startTwoClones((scene) => {
			const bricks = Object.assign(new StandardMaterial("bricks", scene), { id: "bricks" });
			for (const id of ["wall", "other wall", "floor"]) {
				Object.assign(MeshBuilder.CreateBox(id, {}, scene), { id, material: bricks });
			}
		});
		const [painter, colleague] = clones;
		await painter.edit((scene) => {
			scene.getMeshById("floor")!.material = Object.assign(new StandardMaterial("tiles", scene), { id: "tiles" });
		});
		pull(colleague);
		await painter.edit((scene) => {
			(scene.getMaterialById("bricks") as StandardMaterial).diffuseColor.set(1, 0, 0);
			scene.getMeshById("floor")!.position.x = 5;
		});
		await colleague.edit((scene) => Object.assign(scene.getMeshById("wall")!, { material: scene.getMaterialById("tiles") }));
		join(clones[opener]);

		const readMaterials = async () => {
			const files = await Promise.all(["wall", "other wall", "floor"].map((id) => clones[opener].read(`meshes/${id}.json`)));
			return files.map(({ materials: [{ id, diffuseColor }] }) => [id, ...diffuseColor]);
		};
		expect(await readMaterials()).toContainEqual(["tiles", 1, 0, 0]); // git has mixed both
		const { save } = await clones[opener].open();
		expect(await save()).toBe(true);
		expect(await readMaterials()).toEqual([
			["tiles", 1, 1, 1],
			["bricks", 1, 0, 0],
			["tiles", 1, 1, 1],
		]);
	},
);
