/*
 * Lets two clones of one scene make random edits, joins them in a randomly picked way, and checks
 * that neither side's changes are lost. In each round both clones start from the same state:
 * theirs edits, saves and commits first, then mine edits without knowing of it and brings the two
 * together. Snapshots made by `look` before, on each side and after the join are compared, and the
 * round ends with both clones level again.
 */
import { mkdir, readdir, writeFile } from "node:fs/promises";
import { join } from "node:path";
import { expect, test, vi } from "vitest";
import { clean } from "../../tests/support/file-shell.ts";
import { tryGitIn } from "../../tests/support/git.ts";
import { createRandom } from "../../tests/support/random-edits.ts";
import { addLists, editAtRandom, findLosses, listEdits, look, sceneEdits } from "../../tests/support/random-pairs.ts";
import { numberIds, project, startWithSceneFolder } from "../../tests/support/scene-folder.ts";
import { pull, pullMeanwhile, restart, startTwoClones } from "../../tests/support/two-clones.ts";

vi.mock("desktop-shell/page", () => import("../../tests/support/file-shell.ts"));
vi.mock("./progress.tsx", () => import("../../tests/support/progress.ts"));
vi.mock("../tools/project-trust.ts", () => ({ isProjectTrusted: async () => true }));

startWithSceneFolder();

type Clone = Awaited<ReturnType<typeof startTwoClones>>[0];

/** How somebody brings what a colleague has pushed together with own work, which is saved in both clones. */
const joins: Record<string, (mine: Clone, theirs: Clone) => unknown> = {
	merge(mine) {
		mine.commit();
		tryGitIn(mine.folder, "pull", "-q", "--no-rebase", "--no-edit", "origin", "main");
	},
	async rebase(mine) {
		mine.commit();
		let isDone = tryGitIn(mine.folder, "pull", "-q", "--rebase", "origin", "main");
		// Each pass settles one commit at which the rebase stopped: opening and saving the scene
		// writes the joined files, and staging them lets git continue. `core.editor=true` accepts
		// the commit message without waiting for an editor.
		for (; !isDone; isDone = tryGitIn(mine.folder, "-c", "core.editor=true", "rebase", "--continue")) {
			expect(await (await mine.open()).save()).toBe(true);
			mine.git("add", "-A");
		}
	},
	stash(mine) {
		mine.git("stash", "push", "-q", "--include-untracked");
		pull(mine);
		tryGitIn(mine.folder, "stash", "pop", "-q");
	},
	async "merge twice"(mine, theirs) {
		mine.commit();
		// Only a merge without conflicts is followed by a second one. The hash of its commit gives
		// the other clone a new change to commit, so that the next pull has something to merge.
		if (tryGitIn(mine.folder, "pull", "-q", "--no-rebase", "--no-edit", "origin", "main")) {
			await writeFile(join(theirs.folder, "notes.txt"), mine.git("rev-parse", "HEAD"));
			theirs.commit();
			pull(mine);
		}
	},
};

const seeds = process.env.KORVALE_SEEDS?.split(",").map(Number) ?? [1, 2, 3, 4];

test.each(seeds)(
	"whatever two people change in one scene, it has the changes of both after they have merged their work (seed %i)",
	async (seed) => {
		const random = createRandom(seed);
		numberIds();
		const [mine, theirs] = await startTwoClones(addLists);
		let number = 10;
		for (let round = 0; round < 8; round++) {
			const way = random.pick(["pull while open", "pull while a save runs", ...Object.keys(joins)]);
			const before = look((await mine.open()).scene);
			const done: string[] = [];
			const work = async (clone: typeof mine, who: string) => {
				const window = await clone.open();
				for (const edits of [sceneEdits, sceneEdits, sceneEdits, listEdits, listEdits]) {
					done.push(`${who} ${editAtRandom(edits, window.scene, random, ++number)}`);
				}
				return { ...window, look: look(window.scene) };
			};
			const others = await work(theirs, "they");
			expect(await others.save()).toBe(true);
			theirs.commit();
			const own = await work(mine, "I");
			if (joins[way]) {
				expect(await own.save()).toBe(true);
				await joins[way](mine, theirs);
			} else {
				const isAtOnce = way === "pull while a save runs";
				isAtOnce || pull(mine);
				// The first save meets the pulled files while the window still has its own edits;
				// the second shows that the same window can go on after that.
				for (let save = 0; save < 2; save++) {
					done.push(`I ${editAtRandom(sceneEdits, own.scene, random, ++number)}`);
					own.look = look(own.scene);
					// Not awaited yet, so that the pull and the save overlap.
					const pulled = isAtOnce && save === 0 ? pullMeanwhile(mine) : true;
					expect(await own.save(), done.join(", ")).toBe(true);
					// Git refuses to pull over what was saved before.
					(await pulled) || (await joins.merge!(mine, theirs));
				}
			}
			const told = `round ${round}, ${way}: ${done.join(", ")}`;
			// The first opening reads what the join left and saves it; the second must find the
			// same changes in what was saved.
			for (let opening = 0; opening < 2; opening++) {
				const opened = await mine.open();
				const { losses, contested } = findLosses(before, others.look, own.look, look(opened.scene));
				expect(losses, told).toEqual([]);
				expect(contested.size > 0 || (await readdir(join(project(), "trash"))).length === 0, `${told}: nothing is in the trash`).toBe(true);
				expect(await opened.save(), told).toBe(true);
			}
			// Work goes on before the merge is committed.
			const later = await mine.open();
			for (const edits of [sceneEdits, sceneEdits, listEdits]) {
				done.push(`then ${editAtRandom(edits, later.scene, random, ++number)}`);
			}
			expect(await later.save(), told).toBe(true);
			const saved = look((await mine.open()).scene);
			await restart(mine);
			expect(look((await mine.open()).scene), done.join(", ")).toEqual(saved);
			mine.commit();
			pull(theirs);
			// Emptied so that the next round's check counts only its own files, and created again
			// because `readdir` fails without the folder.
			await clean(join(project(), "trash"));
			await mkdir(join(project(), "trash"));
		}
	},
	300_000,
);
