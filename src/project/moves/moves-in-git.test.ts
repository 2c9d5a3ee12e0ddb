/*
 * Builds small git histories in the project folder and checks which renames recordMovesInGit finds
 * in them for files that still use an old name. Git really runs, so the order of commits,
 * checkouts and merges in a test decides what there is to find. Most tests end by comparing
 * findMovedPaths with the expected pairs of old and new path. Some spy on processes.run or
 * PathReplacers instead, to count how often the history or the files are searched, and one checks
 * tellGitCapitals, which changes git's index.
 */
import { mkdir, readdir, rename, utimes, writeFile } from "node:fs/promises";
import { dirname, join } from "node:path";
import { expect, test, vi } from "vitest";
import { processes, shell } from "../../../tests/support/file-shell.ts";
import { gitIn } from "../../../tests/support/git.ts";
import { project, readFolder, startWithSceneFolder } from "../../../tests/support/scene-folder.ts";
import { onConsoleLineObservable } from "../../tools/console-lines.ts";
import { isProjectTrusted } from "../../tools/project-trust.ts";
import { findMovedPaths } from "./asset-moves.ts";
import { recordMovesInGit, tellGitCapitals } from "./moves-in-git.ts";
import { PathReplacers } from "./rewrite/path-replacers.ts";

vi.mock("desktop-shell/page", () => import("../../../tests/support/file-shell.ts"));
// Answers true unless a test overrides it, since nothing is recorded for a project that isn't
// trusted.
vi.mock("../../tools/project-trust.ts", () => ({ isProjectTrusted: vi.fn(async () => true) }));

startWithSceneFolder();

const git = (...args: string[]) => gitIn(project(), ...args);

async function write(name: string, content: string) {
	await mkdir(dirname(join(project(), name)), { recursive: true });
	await writeFile(join(project(), name), content);
}

async function move(from: string, to: string) {
	// `git mv` doesn't create the folder it moves to.
	await mkdir(dirname(join(project(), to)), { recursive: true });
	git("mv", from, to);
}

function commit() {
	git("add", "-A");
	git("commit", "-q", "-m", "Work");
}

/** One renames assets, the other uses them for the first time. Both have changed the notes. */
async function meet() {
	git("init", "-q", "-b", "main");
	const assets = ["assets/stone.png", "assets/wood.png", "assets/sky.png", "assets/level.scene/config.json", "src/spin.ts"];
	// Each file contains its own name, so no two are alike and git can match old and new paths by
	// content.
	for (const name of [...assets, "assets/unused.png", "notes.txt"]) {
		await write(name, `${name} as it was`);
	}
	commit();
	git("checkout", "-q", "-b", "theirs");
	await move("assets/stone.png", "assets/rock.png");
	await move("assets/wood.png", "assets/oak.png");
	await move("assets/sky.png", "assets/clouds.png");
	// With a new name and wholly different content in one commit, git sees no rename, so the sky
	// is not among the expected moves.
	await write("assets/clouds.png", "painted anew");
	await move("assets/level.scene", "assets/arena.scene");
	await move("src/spin.ts", "src/rotate.ts");
	// Nothing names this picture, so its rename isn't expected to be recorded.
	await move("assets/unused.png", "assets/never-used.png");
	await write("notes.txt", "theirs");
	commit();
	// The second rename of the stone: users of "stone.png" must be led straight to
	// "textures/rock.png", not to the path in between.
	await move("assets/rock.png", "assets/textures/rock.png");
	// Another picture takes the wood's old name and is deleted by the next commit. The name has
	// then stood for two pictures, and no move is expected for it.
	await write("assets/wood.png", "another one");
	commit();
	git("rm", "-q", "assets/wood.png");
	commit();
	git("checkout", "-q", "main");
	// The script is named without its folder, as "spin.ts", and its move is expected all the same.
	await write("assets/wall.material", JSON.stringify({ assets: [...assets.slice(0, 3), "assets/level.scene"], key: "spin.ts" }));
	await write("notes.txt", "mine");
	commit();
	// Both branches have changed the notes, so git stops with a conflict and fails. HEAD is still
	// on main and the merge is unfinished when the tests start to search.
	expect(() => git("merge", "-q", "theirs")).toThrow();
}

test("an asset that a colleague has renamed is found by users of the old name in another clone, but never guessed", async () => {
	const moves = [
		["assets/level.scene", "assets/arena.scene"],
		["assets/stone.png", "assets/textures/rock.png"],
		["src/spin.ts", "src/rotate.ts"],
	];
	await meet();
	// Holds for one answer only: the first call records nothing, the second finds the moves.
	vi.mocked(isProjectTrusted).mockResolvedValueOnce(false);
	await recordMovesInGit(project());
	expect(await findMovedPaths(project())).toEqual([]);

	const told: string[] = [];
	onConsoleLineObservable.addOnce(({ text }) => told.push(text));
	await recordMovesInGit(project());
	// Three moves are found: one is named in the message, the others are "2 more".
	expect(told).toEqual([expect.stringMatching(/^Files of this project still name ".*", which is ".*" now and 2 more\. Save and commit/)]);
	expect((await findMovedPaths(project())).sort()).toEqual(moves);
	git("clean", "-q", "-f", "assets");
	// Ends the merge, as everything is staged. The moves must be the same after it.
	commit();
	await recordMovesInGit(project());
	expect((await findMovedPaths(project())).sort()).toEqual(moves);
});

test("copies of a scene are not taken for each other when a colleague has renamed them at once", async () => {
	git("init", "-q", "-b", "main");
	const names = ["levels/first.scene", "levels/second.scene", "parts/tree.scene", "parts/bush.scene"].map((name) => `assets/${name}`);
	for (const name of names) {
		// All four scenes have the same content, so only names can tell them apart. "first" and
		// "second" lose theirs, and either could be "z" or "a", so neither is recorded. "tree" and
		// "bush" keep theirs in the renamed folder.
		await write(`${name}/config.json`, "the same settings");
	}
	commit();
	await move("assets/levels/first.scene", "assets/levels/z.scene");
	await move("assets/levels/second.scene", "assets/levels/a.scene");
	await move("assets/parts", "assets/nature");
	await write("assets/wall.material", JSON.stringify({ names }));
	commit();
	await recordMovesInGit(project());
	expect((await findMovedPaths(project())).sort()).toEqual([
		["assets/parts/bush.scene", "assets/nature/bush.scene"],
		["assets/parts/tree.scene", "assets/nature/tree.scene"],
	]);
});

test("a scene that a colleague has renamed is not taken for a copy that they have made of it in the same commit", async () => {
	git("init", "-q", "-b", "main");
	await write("assets/main.scene/config.json", "the same settings");
	await write("assets/wall.material", '{"name":"assets/main.scene"}');
	commit();
	await move("assets/main.scene", "assets/town.scene");
	// The copy has the same content as the renamed scene and appears in the same commit, so "town"
	// and "arena" are equally likely and no move is recorded.
	await write("assets/arena.scene/config.json", "the same settings");
	commit();
	await recordMovesInGit(project());
	expect(await findMovedPaths(project())).toEqual([]);
});

test("a renamed texture that was missing for a while is found when it is back", async () => {
	const moves = [["assets/wood.png", "assets/oak.png"]];
	git("init", "-q", "-b", "main");
	await write("assets/wood.png", "An image");
	await write("assets/wall.material", '{"name":"assets/wood.png"}');
	const longAgo = new Date(2020, 1, 1);
	// The material stays untouched from here on, with an old modification time. The second search
	// has to find the rename although the file that names it hasn't changed.
	await utimes(join(project(), "assets/wall.material"), longAgo, longAgo);
	commit();
	await move("assets/wood.png", "assets/oak.png");
	commit();
	// Takes the picture out of the assets without telling git. A move to a path where nothing is
	// must not be recorded.
	await rename(join(project(), "assets/oak.png"), join(project(), "oak.png"));
	await recordMovesInGit(project());
	expect(await findMovedPaths(project())).toEqual([]);
	await rename(join(project(), "oak.png"), join(project(), "assets/oak.png"));
	// Gives the history a new commit. The rename is in an older one, which was there at the first
	// call already.
	await write("notes.txt", "");
	commit();
	await recordMovesInGit(project());
	expect(await findMovedPaths(project())).toEqual(moves);
});

test("a folder of many textures that a colleague has renamed is found at once by all that names them", async () => {
	git("init", "-q", "-b", "main");
	const names = Array.from({ length: 2000 }, (_, index) => `assets/textures/${index}.png`);
	await Promise.all(names.map((name) => write(name, name)));
	commit();
	await move("assets/textures", "assets/images");
	await Promise.all(names.slice(0, 400).map((name, index) => write(`assets/${index}.material`, JSON.stringify({ name }))));
	commit();
	await recordMovesInGit(project());
	// Of 2000 renamed pictures, only the 400 that a material names are recorded.
	expect(await findMovedPaths(project())).toHaveLength(400);
});

test("what one adds to a folder or renames in it while the other renames the folder is found in the renamed one", async () => {
	git("init", "-q", "-b", "main");
	for (const name of ["wood", "stone", "sky"]) {
		await write(`assets/textures/${name}.png`, `An image of ${name}`);
	}
	commit();
	git("checkout", "-q", "-b", "theirs");
	await move("assets/textures", "assets/images");
	commit();
	git("checkout", "-q", "main");
	await move("assets/textures/wood.png", "assets/textures/oak.png");
	await write("assets/textures/plants/grass.png", "An image of grass");
	const names = ["wood", "oak", "plants/grass", "sky"].map((name) => `assets/textures/${name}.png`);
	await write("assets/wall.material", JSON.stringify({ names }));
	commit();
	// Git doesn't track empty folders, so this one keeps "assets/textures" on disk after the
	// merge. Its files must be found in "assets/images" nevertheless.
	await mkdir(join(project(), "assets/textures/empty"));
	expect(() => git("merge", "-q", "theirs")).toThrow();
	await recordMovesInGit(project());
	// Matches `names` by index. The wood and the oak both lead to "images/oak.png": main renamed
	// the picture, the other branch its folder.
	const found = ["oak", "oak", "plants/grass", "sky"].map((name) => `assets/images/${name}.png`);
	expect(new Map(await findMovedPaths(project()))).toEqual(new Map(names.map((name, index) => [name, found[index]])));
});

test.each(["settings", "other settings"])(
	"the first object of a kind that one adds to a scene is in it after the other has renamed the scene, which has %s",
	async (settings) => {
		git("init", "-q", "-b", "main");
		await write("assets/level.scene/config.json", "settings");
		await write("assets/level.scene/geometries/box.korvalebinarymeshdata", "a box");
		commit();
		git("checkout", "-q", "-b", "theirs");
		await move("assets/level.scene", "assets/arena.scene");
		// With "settings" the file stays as it was and the rename is exact; with "other settings"
		// it changes in the same commit.
		await write("assets/arena.scene/config.json", settings);
		commit();
		git("checkout", "-q", "main");
		// The folder "nodes" is new on main, so the other branch has no renamed counterpart of it.
		await write("assets/level.scene/nodes/group.json", "a group");
		commit();
		// An empty folder that git doesn't know, so the merge leaves "level.scene" on disk. After
		// recordMovesInGit it must be gone, and the group must be in "arena.scene".
		await mkdir(join(project(), "assets/level.scene/gui"));
		git("merge", "-q", "theirs");
		await recordMovesInGit(project());
		expect(await readdir(join(project(), "assets"))).not.toContain("level.scene");
		expect(Object.keys(await readFolder(join(project(), "assets")))).toEqual(
			["config.json", "geometries/box.korvalebinarymeshdata", "nodes/group.json"].map((name) => `arena.scene/${name}`),
		);
	},
);

test("what was searched for renamed assets is searched again only when it has changed", async () => {
	git("init", "-q", "-b", "main");
	await write("assets/wood.png", "An image");
	await write("assets/wall.material", "{}");
	const longAgo = new Date(2020, 1, 1);
	await utimes(join(project(), "assets/wall.material"), longAgo, longAgo);
	commit();
	await move("assets/wood.png", "assets/oak.png");
	const search = vi.spyOn(PathReplacers.prototype, "run");
	for (const name of ["one.txt", "two.txt"]) {
		await write(name, "");
		commit();
		await recordMovesInGit(project());
		// The spy counts over both rounds: the first commit leads to one search, the second to
		// none, because the material is still the same.
		expect(search).toHaveBeenCalledTimes(1);
	}
	// Now the material has changed, so it is searched again, and for a rename that is several
	// commits old.
	await write("assets/wall.material", '{"name":"assets/wood.png"}');
	commit();
	await recordMovesInGit(project());
	expect(await findMovedPaths(project())).toEqual([["assets/wood.png", "assets/oak.png"]]);
	vi.restoreAllMocks();
});

test("a history that git can't search in time holds up one save, not each", async () => {
	await meet();
	vi.spyOn(console, "warn").mockImplementation(() => {});
	// Kept from before the spy, because calling `processes.run` inside the mock would call the
	// mock again. Only `git log` gets a result without an exit code; other commands run as usual.
	const { run } = processes;
	const search = vi
		.spyOn(processes, "run")
		.mockImplementation((program, args, options) =>
			args.includes("log") ? { result: Promise.resolve({ code: null, stdout: "", stderr: "" }) } : run(program, args, options),
		);
	await recordMovesInGit(project());
	await recordMovesInGit(project());
	expect(search.mock.calls.filter(([, args]) => args.includes("log"))).toHaveLength(1);
	vi.restoreAllMocks();
});

test("of a long history, only new commits are read, and all of it on another branch", async () => {
	git("init", "-q", "-b", "main");
	await write("assets/wood.png", "An image");
	await write("assets/wall.material", '{"name":"assets/wood.png"}');
	commit();
	git("branch", "other");
	await move("assets/wood.png", "assets/oak.png");
	commit();
	await recordMovesInGit(project());
	const first = git("rev-parse", "HEAD");
	await move("assets/oak.png", "assets/old oak.png");
	commit();
	const search = vi.spyOn(processes, "run");
	await recordMovesInGit(project());
	const logs = search.mock.calls.map(([, args]) => args.join(" ")).filter((args) => args.includes(" log "));
	// The second search leaves out all that the first commit can reach, so it sees only the rename
	// from "oak.png" to "old oak.png". The result still starts at "wood.png", so it was joined to
	// the move recorded before.
	expect(logs).toEqual([expect.stringContaining(`${git("rev-parse", "HEAD")} --not ${first} --`)]);
	expect(await findMovedPaths(project())).toEqual([["assets/wood.png", "assets/old oak.png"]]);
	vi.restoreAllMocks();

	// This branch began before both renames. Here the wood became "ash.png", and the moves found
	// on main must not remain.
	git("checkout", "-q", "-f", "other");
	await move("assets/wood.png", "assets/ash.png");
	commit();
	await recordMovesInGit(project());
	expect(await findMovedPaths(project())).toEqual([["assets/wood.png", "assets/ash.png"]]);
});

test("what can't be recorded for a moment is found by the next save", async () => {
	await meet();
	const warn = vi.spyOn(console, "warn").mockImplementation(() => {});
	// Lets every write of the cache file fail until `shell.reset()`. The first call must not
	// reject but warn once, and the next must find all three moves of `meet`.
	shell.beforeChange = (_, path) => {
		if (path.endsWith(".assets-cache.json")) {
			throw new Error("another program is using the file");
		}
	};
	await recordMovesInGit(project());
	expect(warn).toHaveBeenCalledOnce();
	shell.reset();
	await recordMovesInGit(project());
	expect(await findMovedPaths(project())).toHaveLength(3);
	vi.restoreAllMocks();
});

test("a picture renamed by its capitals has the new ones in git, too, where that ignores them", async () => {
	git("init", "-q");
	await write("assets/art/wood.png", "wood");
	commit();
	// With this setting git takes "Wood.png" for the "wood.png" it knows, and its index would keep
	// the old spelling.
	git("config", "core.ignorecase", "true");
	await rename(join(project(), "assets/art/wood.png"), join(project(), "assets/art/Wood.png"));
	await tellGitCapitals(project(), new Map([["assets/art/wood.png", "assets/art/Wood.png"]]));
	// R100 is a rename with unchanged content, here in the index and not just on disk.
	expect(git("diff", "--cached", "--name-status", "-M")).toBe("R100\tassets/art/wood.png\tassets/art/Wood.png");
});

test("a picture is found whose name a Mac has written into a scene with two characters for one", async () => {
	git("init", "-q", "-b", "main");
	const name = "assets/T\u00fcr.png";
	await write(name, "An image");
	// NFD splits "ü" into a "u" and a combining mark, so the material's name differs from the
	// file's though both look alike. Nothing was renamed in this history; the recorded move leads
	// from one spelling to the other.
	await write("assets/wall.material", JSON.stringify({ name: name.normalize("NFD") }));
	commit();
	await recordMovesInGit(project());
	expect(await findMovedPaths(project())).toEqual([[name.normalize("NFD"), name]]);
});
