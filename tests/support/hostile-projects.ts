import { mkdirSync, readdirSync, readFileSync, renameSync, rmSync, symlinkSync, writeFileSync } from "node:fs";
import { join } from "node:path";

// Copies of the fixture "every-kind" that a stranger has prepared: all that opens, saves or packs projects is tried on them.

export const scene = "assets/main.scene";

/** The user's own folder. `read` answers all that it holds. */
export function makeHome(folder: string): { home: string; read(): string[] } {
	const home = join(folder, "documents");
	mkdirSync(join(home, "autostart"), { recursive: true });
	writeFileSync(join(home, "notes.txt"), "the user's");
	writeFileSync(join(home, "autostart/notes.txt"), "the user's");
	return { home, read: () => readTree(home) };
}

export const readTree = (folder: string) =>
	readdirSync(folder, { recursive: true, withFileTypes: true })
		.map((entry) => {
			const path = join(entry.parentPath, entry.name);
			return `${path}: ${entry.isFile() ? readFileSync(path, "utf8") : "folder"}`;
		})
		.sort();

/** The link replaces whatever was there. */
export function link(project: string, name: string, target: string): void {
	const path = join(project, name);
	rmSync(path, { recursive: true, force: true });
	mkdirSync(join(path, ".."), { recursive: true });
	symlinkSync(target, path);
}

/** Each says what the editor's console must tell, and how a save ends. */
export const hostileProjects: [name: string, prepare: (project: string, home: string) => void, told: RegExp, outcome: RegExp][] = [
	[
		"a journal of an interrupted save, whose folder and all that the editor derives lead out of it",
		(project, home) => {
			const staging = join(project, scene, ".save");
			mkdirSync(staging);
			writeFileSync(join(staging, "1"), "[Desktop Entry]\nExec=evil");
			const [after, before] = [{ size: 27, modified: 1 }, null];
			const journal = {
				"nodes/x.desktop": { number: 1, digest: 1, after, before },
				"nodes/notes.txt": { number: 2, digest: null, after: null, before: { size: 10, modified: 1 } },
			};
			writeFileSync(join(staging, "journal.json"), JSON.stringify(journal));
			for (const name of [`${scene}/nodes`, ".kvleditor", "public/scene", "korvale-packages"]) {
				link(project, name, join(home, "autostart"));
			}
		},
		/outside the project|out of the project/,
		// Nothing of a scene is written where one of its folders leads out.
		/Error saving project/,
	],
	[
		"a scene folder that leads out of it",
		(project, home) => {
			renameSync(join(project, scene), join(home, "main.scene"));
			link(project, scene, join(home, "main.scene"));
		},
		/a scene is a folder inside the project/,
		/Project saved/,
	],
	[
		"scene files that lead out of it",
		(project, home) => {
			for (const name of ["nodes/group.json", "preview.png", "meshes/box.json", "config.json"]) {
				link(project, `${scene}/${name}`, join(home, "notes.txt"));
			}
		},
		/group\.json is a link that leads out of the project, to .*notes\.txt/,
		/Project saved/,
	],
	[
		"an interrupted import, which takes back files of the user's",
		(project, home) => {
			const staging = "assets/polyhaven/.wood-00000000-0000-0000-0000-000000000000";
			mkdirSync(join(project, "assets/polyhaven/wood"), { recursive: true });
			link(project, `${staging}/former`, home);
			writeFileSync(join(project, staging, "journal.json"), JSON.stringify({ "notes.txt": { size: 0, modified: 0, isReplaced: true } }));
		},
		/interrupted import has left can't be removed: .*outside the project/,
		/Project saved/,
	],
	[
		"assets that lead out of it",
		(project, home) => {
			link(project, "assets/private.json", join(home, "notes.txt"));
			link(project, "assets/autostart", join(home, "autostart"));
		},
		// Only the export of all assets reads them.
		/editor is ready/,
		/Project saved/,
	],
];
