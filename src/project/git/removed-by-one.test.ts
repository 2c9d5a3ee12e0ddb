import { cpSync, existsSync, rmSync, writeFileSync } from "node:fs";
import { rm } from "node:fs/promises";
import { join } from "node:path";
import { CreateGroundVertexData, type Mesh, MeshBuilder, PointLight, type Scene, Vector3 } from "korvale";
import { expect, test, vi } from "vitest";
import { tryGitIn } from "../../../tests/support/git.ts";
import { readFolder, startWithSceneFolder, trouble } from "../../../tests/support/scene-folder.ts";
import { addModel, Clone, modelParts, pull, startTwoClones } from "../../../tests/support/two-clones.ts";
import { getOwnShadowLists } from "../../tools/light/casters.ts";
import { restoreShared } from "./restore-shared.ts";

vi.mock("desktop-shell/page", () => import("../../../tests/support/file-shell.ts"));
vi.mock("../progress.tsx", () => import("../../../tests/support/progress.ts"));
vi.mock("../../tools/project-trust.ts", () => ({ isProjectTrusted: async () => true }));

startWithSceneFolder();

function cloneSphere(scene: Scene) {
	const copy = (scene.getMeshById("sphere") as Mesh).clone("copy")!; // the fixture has it
	copy.id = "copy";
	// Otherwise git could not merge the lists of what throws shadows.
	for (const list of getOwnShadowLists(scene).filter((list) => list.includes(copy))) {
		list.splice(list.indexOf(copy), 1);
	}
}

test("a clone keeps its vertices though a colleague has removed the original: they come back once git has done its work, and nothing else does", async () => {
	const [mine, theirs] = await startTwoClones();
	await theirs.edit((scene) => {
		scene.getMeshById("sphere")!.dispose();
		scene.getMeshById("morphed")!.dispose();
	});
	await mine.edit(cloneSphere);
	pull(mine);
	const lock = join(mine.folder, ".git/index.lock");
	writeFileSync(lock, "");
	expect((await mine.open()).scene.getMeshById("copy")).toBeNull();
	rmSync(lock);
	const { scene, save, lines } = await mine.open();
	expect([scene.getMeshById("copy")?.getTotalVertices(), scene.getMeshById("sphere"), trouble(lines)]).toEqual([153, null, []]);
	const back = ["sphere-far", "sphere", "sphere-near"].map((id) => `?? assets/main.scene/geometries/${id}-geometry.korvalebinarymeshdata`);
	expect(mine.git("status", "--short", "--untracked-files=all").split("\n")).toEqual(back);
	expect(await save()).toBe(true);
	expect(existsSync(mine.pathOf("geometries/sphere-geometry.korvalebinarymeshdata"))).toBe(true);
});

test("a clone keeps its vertices though a colleague has removed the original, and renamed the scene in the same commit", async () => {
	const [mine, theirs] = await startTwoClones();
	theirs.git("mv", "assets/main.scene", "assets/town [1].scene");
	await new Clone(theirs.folder, "assets/town [1].scene").edit((scene) => scene.getMeshById("sphere")!.dispose());
	await mine.edit(cloneSphere);
	mine.git("config", "color.ui", "always");
	// Git asks whether the clone belongs there, too.
	expect(() => pull(mine)).toThrow();
	const { scene, lines } = await new Clone(mine.folder, "assets/town [1].scene").open();
	expect([scene.getMeshById("copy")?.getTotalVertices(), trouble(lines)]).toEqual([153, []]);
	expect(existsSync(join(mine.folder, "assets/main.scene"))).toBe(false);
});

test("of vertices that were changed before a colleague has removed them, a clone gets those for which it was made", async () => {
	const [mine, theirs] = await startTwoClones();
	await mine.edit(cloneSphere);
	await theirs.edit((scene) =>
		CreateGroundVertexData({ width: 1, height: 1 }).applyToGeometry((scene.getMeshById("sphere") as Mesh).geometry!),
	);
	await theirs.edit((scene) => scene.getMeshById("sphere")!.dispose());
	pull(mine);
	const { scene, lines } = await mine.open();
	expect([scene.getMeshById("copy")?.getTotalVertices(), trouble(lines)]).toEqual([153, []]);
});

test("all vertices that clones need come back, though Git LFS has them and takes its time, and files are read at once", async () => {
	const [mine] = await startTwoClones();
	writeFileSync(join(mine.folder, ".gitattributes"), "*.korvalebinarymeshdata filter=lfs");
	const store = 'id=$(git hash-object -w --stdin) && echo "oid sha1:$id" && echo "size $(git cat-file -s $id)"';
	mine.git("config", "filter.lfs.clean", store);
	mine.git("config", "filter.lfs.smudge", "sleep 0.1 && git cat-file blob $(sed -n 's/^oid sha1://p')");
	mine.git("add", "--renormalize", ".");
	mine.git("commit", "-q", "--amend", "--no-edit");
	const names = ["sphere", "morphed"].map((name) => `assets/main.scene/geometries/${name}-geometry.korvalebinarymeshdata`);
	const paths = names.map((name) => join(mine.folder, name));
	await Promise.all(paths.map((path) => rm(path)));
	await Promise.all(names.map((name) => restoreShared(mine.folder, [name])));
	expect(paths.map(existsSync)).toEqual([true, true]);
});

test("a clone of a character keeps its skeleton though a colleague has removed the original", async () => {
	const [mine, theirs] = await startTwoClones();
	await theirs.edit((scene) => scene.getMeshById("skinned")!.dispose());
	await mine.edit((scene) => Object.assign((scene.getMeshById("skinned") as Mesh).clone("copy")!, { id: "copy" })); // the fixture has it
	pull(mine);
	for (let opening = 0; opening < 2; opening++) {
		const { scene, save, lines } = await mine.open();
		expect([scene.getMeshById("copy")!.skeleton?.bones.length, trouble(lines)]).toEqual([2, []]);
		expect(await save()).toBe(true);
	}
});

test("a clone gets the vertices that a colleague has given the original, though its own file describes the former ones", async () => {
	const [mine, theirs] = await startTwoClones();
	await theirs.edit((scene) =>
		CreateGroundVertexData({ width: 1, height: 1 }).applyToGeometry((scene.getMeshById("sphere") as Mesh).geometry!),
	);
	await mine.edit(cloneSphere);
	pull(mine);
	const { scene, lines } = await mine.open();
	expect([scene.getMeshById("copy")?.getTotalVertices(), trouble(lines)]).toEqual([4, []]);
});

test.each([
	["I move it and they remove it", "car", false, false],
	["I move a part and they remove it", "wheel", false, false],
	["they move it and I remove it", "car", true, false],
	["I move it, and pull their removal while the scene is open", "car", false, true],
	["I move a part, and pull their removal while the scene is open", "wheel", false, true],
])("a model stays as a whole if %s, and a notice says so", async (_, id, isRemovedHere, isOpen) => {
	const [mine, theirs] = await startTwoClones(addModel);
	const move = (scene: Scene) => scene.getMeshById(id)!.position.set(5, 0, 0);
	const remove = (scene: Scene) => scene.getMeshById("car")!.dispose();
	const first = await mine.open();
	await theirs.edit(isRemovedHere ? move : remove);
	if (isOpen) {
		move(first.scene);
		pull(mine);
		expect(await first.save()).toBe(true);
	} else {
		await mine.edit(isRemovedHere ? remove : move);
		expect(() => pull(mine)).toThrow();
	}
	const { scene, save, lines } = await mine.open();
	expect(modelParts.map((id) => scene.getNodeById(id)?.parent?.id)).toEqual([undefined, "car", "body", "body"]);
	expect([scene.getMeshById(id)!.position.x, scene.getMeshById("door")!.getTotalVertices()]).toEqual([5, 24]);
	expect(trouble([...first.lines, ...lines])).toEqual([expect.stringMatching(/removed.*door/i)]);

	// The merge isn't committed yet.
	scene.getMeshById("door")!.dispose();
	expect([await save(), await save()]).toEqual([true, true]);
	const again = await mine.open();
	expect([again.scene.getMeshById("door"), trouble(again.lines)]).toEqual([null, []]);
});

const removeCar = (scene: Scene) => scene.getMeshById("car")!.dispose();
const moveCar = (scene: Scene) => scene.getMeshById("car")!.position.set(5, 0, 0);

test.each<[how: string, theirs: (scene: Scene) => void, ours: (scene: Scene) => void, join: (mine: Clone) => unknown]>([
	[
		"a stash in which it was removed",
		moveCar,
		removeCar,
		(mine) => {
			mine.git("reset", "-q", "HEAD^");
			mine.git("stash");
			pull(mine);
			mine.git("stash", "pop");
		},
	],
	[
		"git merge --squash",
		moveCar,
		removeCar,
		(mine) => {
			mine.git("fetch", "-q", "origin", "main");
			mine.git("merge", "--squash", "FETCH_HEAD");
		},
	],
	[
		"git revert",
		() => {},
		moveCar,
		(mine) => {
			mine.git("rm", "-q", ...modelParts.map((id) => `*/${id}.json`));
			mine.commit();
			mine.git("revert", "--no-edit", "HEAD^");
		},
	],
])("a model that one side has removed and the other moved stays as a whole after %s", async (_, editTheirs, editOurs, join) => {
	const [mine, theirs] = await startTwoClones(addModel);
	await theirs.edit(editTheirs);
	await mine.edit(editOurs);
	expect(() => join(mine)).toThrow();
	const { scene } = await mine.open();
	expect(modelParts.map((id) => scene.getNodeById(id)?.parent?.id)).toEqual([undefined, "car", "body", "body"]);
});

test("what somebody deletes by hand to resolve a conflict stays away, though a similar object is in conflict, too", async () => {
	const [mine, theirs] = await startTwoClones(addModel);
	await theirs.edit((scene) => {
		scene.getMeshById("door")!.dispose();
		scene.getMeshById("wheel")!.position.x = 7;
	});
	await mine.edit((scene) => {
		scene.getMeshById("door")!.position.x = 7;
		scene.getMeshById("wheel")!.position.y = 7;
	});
	expect(() => pull(mine)).toThrow();
	rmSync(mine.pathOf("meshes/door.json"));
	expect((await mine.open()).scene.getMeshById("door")).toBeNull();
});

test("what somebody removes with git, or takes back from the last commit, stays so while something else is in conflict", async () => {
	const [mine, theirs] = await startTwoClones();
	await theirs.edit((scene) => {
		scene.getMeshById("box")!.position.x = 7;
		scene.getLightById("torch")!.intensity = 0.25;
	});
	await mine.edit((scene) => Object.assign(scene.getLightById("torch")!, { range: 50 }));
	expect(() => pull(mine)).toThrow();
	mine.git("rm", "-q", mine.pathOf("meshes/sphere.json"));
	mine.git("checkout", "-q", "HEAD", "--", mine.pathOf("meshes/box.json"));
	const { scene } = await mine.open();
	expect([scene.getMeshById("sphere"), scene.getMeshById("box")!.position.x, scene.getLightById("torch")!.intensity]).toEqual([
		null,
		0,
		0.25,
	]);
});

test("a copy of a scene that a colleague has removed stays away, though both have changed a light that it had, too", async () => {
	const [mine, theirs] = await startTwoClones();
	const copy = new Clone(mine.folder, "assets/copy.scene");
	cpSync(mine.pathOf(""), copy.pathOf(""), { recursive: true });
	mine.commit();
	pull(theirs);
	theirs.git("rm", "-r", "-q", "assets/copy.scene");
	await theirs.edit((scene) => Object.assign(scene.getLightById("torch")!, { intensity: 0.25 }));
	await mine.edit((scene) => Object.assign(scene.getLightById("torch")!, { range: 50 }));
	expect(() => pull(mine)).toThrow();
	const { lines } = await mine.open();
	expect([trouble(lines), await readFolder(copy.pathOf(""))]).toEqual([[], {}]);
});

test("a model that is moved here stays as a whole, and nothing else is doubled, though a colleague has removed it and renamed the scene", async () => {
	const [mine, theirs] = await startTwoClones((scene) => {
		addModel(scene);
		scene.getMeshById("car")!.parent = scene.getTransformNodeById("group"); // which has other children, too
	});
	theirs.git("mv", "assets/main.scene", "assets/town [1].scene");
	await new Clone(theirs.folder, "assets/town [1].scene").edit((scene) => scene.getMeshById("car")!.dispose());
	await mine.edit((scene) => scene.getMeshById("car")!.position.set(5, 0, 0));
	expect(() => pull(mine)).toThrow();
	const { scene, lines } = await new Clone(mine.folder, "assets/town [1].scene").open();
	expect(modelParts.map((id) => scene.getNodeById(id)?.parent?.id)).toEqual(["group", "car", "body", "body"]);
	expect([scene.getMeshById("door")!.getTotalVertices(), existsSync(join(mine.folder, "assets/main.scene"))]).toEqual([24, false]);
	expect(trouble(lines)).toEqual([expect.stringMatching(/removed.*door/i)]);
});

test.each<[what: string, remove: (clone: Clone) => unknown, told: RegExp]>([
	["a light", (clone) => clone.edit((scene) => scene.getLightById("torch")!.dispose()), /removed.*: Torch \(/],
	[
		"a scene",
		(clone) => {
			clone.git("rm", "-r", "-q", "assets/main.scene");
			clone.commit();
		},
		/removed.*: assets\/main\.scene$/,
	],
])(
	"%s that a colleague has removed, and in which something was edited here, stays as a whole, and a notice says so once",
	async (_, remove, told) => {
		const [mine, theirs] = await startTwoClones();
		await remove(theirs);
		await mine.edit((scene) => Object.assign(scene.getLightById("torch")!, { intensity: 0.25 }));
		const before = Object.keys(await readFolder());
		expect(() => pull(mine)).toThrow();
		const { scene, lines } = await mine.open();
		expect([scene.getLightById("torch")?.intensity, Object.keys(await readFolder()), trouble(lines)]).toEqual([
			0.25,
			before,
			[expect.stringMatching(told)],
		]);
		expect(trouble((await mine.open()).lines)).toEqual([]);
	},
);

test("a light that a colleague has replaced by a new one and somebody has moved stays beside it, though git takes them for one", async () => {
	const [mine, theirs] = await startTwoClones();
	await theirs.edit((scene) => {
		scene.getLightById("torch")!.dispose();
		Object.assign(new PointLight("Lantern", new Vector3(1, 2, 3), scene), { id: "lantern" });
	});
	await mine.edit((scene) => (scene.getLightById("torch") as PointLight).position.set(5, 5, 5));
	expect(() => pull(mine)).toThrow();
	const { scene, lines } = await mine.open();
	const places = ["torch", "lantern"].map((id) => (scene.getLightById(id) as PointLight | null)?.position.asArray());
	expect([places, trouble(lines)]).toEqual([[[5, 5, 5], [1, 2, 3]], [expect.stringMatching(/removed.*: Torch \([^,]*, [^,]*torch-shadows\.json$/)]]); // biome-ignore format: one line
});

test.each([
	["that is open all the time", true],
	["that git has merged", false],
])(
	"what is put on something that a colleague has removed stays where it is: that comes back with all above it, in a scene %s",
	async (_, isOpen) => {
		const [mine, theirs] = await startTwoClones((scene) => scene.getTransformNodeById("group")!.scaling.set(2, 2, 2));
		const look = (scene: Scene) => ({
			places: ["high", "low"].map((id) => [...(scene.getLightById(id)?.computeWorldMatrix(true).m ?? [])]),
			levels: (scene.getMeshById("sphere") as Mesh).getLODLevels().length,
			paints: scene.materials.filter(({ id }) => id === "paint").length,
		});
		const before: Partial<ReturnType<typeof look>> = {};
		const add = (scene: Scene) => {
			Object.assign(new PointLight("High", new Vector3(1, 2, 3), scene), { id: "high", parent: scene.getMeshById("sphere") });
			Object.assign(new PointLight("Low", new Vector3(1, 2, 3), scene), { id: "low", parent: scene.getTransformNodeById("inner") });
			Object.assign(before, look(scene));
		};
		const window = await mine.open();
		await theirs.edit((scene) => {
			scene.getMeshById("sphere")!.dispose();
			scene.getTransformNodeById("group")!.dispose();
		});
		if (isOpen) {
			pull(mine);
			expect(await window.save()).toBe(true);
			add(window.scene);
			expect(await window.save()).toBe(true);
		} else {
			await mine.edit(add);
			pull(mine);
		}
		const notice = expect.stringMatching(/another has edited them or a part of them.*(Inner.*Sphere|Sphere.*Inner).*Group/);
		for (const told of [[notice], []]) {
			const { scene, lines, save } = await mine.open();
			expect([trouble(lines), look(scene)]).toEqual([told, before]);
			expect(await save()).toBe(true);
		}
	},
);

/** In a place of its own, relative to the object on which it is put. */
const putLight = (scene: Scene, id: string) =>
	Object.assign(new PointLight(`On ${id}`, new Vector3(1, 2, 3), scene), { id: `on-${id}`, parent: scene.getNodeById(id) });

test("a mesh that comes back because something was put on it has its morph targets, and still shares its vertices with its clone", async () => {
	const [mine, theirs] = await startTwoClones(cloneSphere);
	await theirs.edit((scene) => ["sphere", "morphed"].map((id) => scene.getMeshById(id)!.dispose()));
	await mine.edit((scene) => ["sphere", "morphed"].map((id) => putLight(scene, id)));
	pull(mine);
	const { scene } = await mine.open();
	const [sphere, copy, morphed] = ["sphere", "copy", "morphed"].map((id) => scene.getMeshById(id) as Mesh | null);
	expect([sphere?.geometry?.id, copy?.geometry?.meshes.length]).toEqual(["sphere-geometry", 2]);
	expect(morphed?.morphTargetManager?.numTargets).toBeGreaterThan(0);
});

test("a group that was removed here comes back if a colleague has put something into it, though the removal isn't committed yet", async () => {
	const [mine, theirs] = await startTwoClones();
	await theirs.edit((scene) => putLight(scene, "group"));
	const { scene, save } = await mine.open();
	scene.getTransformNodeById("group")!.dispose();
	expect(await save()).toBe(true);
	pull(mine);
	expect((await mine.open()).scene.getLightById("on-group")?.parent?.id).toBe("group");
});

test.each<[string, (scene: Scene) => unknown]>([
	["removed", (scene) => scene.getMeshById("box")!.dispose()],
	[
		"added",
		(scene) => {
			const casters = scene.getLightById("lamp")!.getShadowGenerator()!.getShadowMap()!.renderList!;
			casters.push(Object.assign(MeshBuilder.CreateBox("crate", {}, scene), { id: "crate" }));
		},
	],
])("a lamp that a colleague has removed stays away, though something that casts a shadow in its light was %s", async (_, edit) => {
	const [mine, theirs] = await startTwoClones();
	await theirs.edit((scene) => scene.getLightById("lamp")!.dispose());
	await mine.edit(edit);
	tryGitIn(mine.folder, "pull", "-q", "--no-rebase", "--no-edit", "origin", "main");
	const { scene, lines } = await mine.open();
	expect([scene.getLightById("lamp"), trouble(lines)]).toEqual([null, []]);
});
