import { paths } from "desktop-shell/page";
import type { EditorWindow } from "../editor/editor-window.ts";
import { UniqueNumber } from "../tools/tools.ts";
import type { StoredMaterials } from "./material-files.ts";
import { findAllMovedPaths, nameByPresentPaths } from "./moves/asset-moves.ts";
import { readNote, writeNote } from "./notes.ts";

// While the file of a material is gone, scenes may give the material another look. If the file then comes back from the trash, they keep
// that look: it may be the work of a week.

/** By the name of a scene: the numbers of such materials. */
type KeptLooks = Record<string, number[]>;

const noteName = "kept-looks";

async function read(projectPath: string): Promise<KeptLooks> {
	const note = await readNote<KeptLooks>(projectPath, noteName);
	return note ? nameByPresentPaths(note, await findAllMovedPaths(projectPath)) : {};
}

/** Call it with each save. `edited`: materials without their files that look different now. `present`: by the numbers of those with files. */
export async function noteKeptLooks(projectPath: string, scenePath: string, edited: number[], present: ReadonlyMap<unknown, unknown>) {
	const name = paths.relative(projectPath, scenePath);
	const { [name]: former = [], ...others } = await read(projectPath);
	const now = [...new Set([...former.filter((number) => !present.has(number)), ...edited])];
	if (former.length > 0 || now.length > 0) {
		await writeNote(projectPath, noteName, now.length > 0 ? { ...others, [name]: now } : others);
	}
}

/** New numbers for those materials of a scene whose files are back, so that they don't follow them. */
export async function findKeptLooks(
	editor: EditorWindow,
	projectPath: string,
	scenePath: string,
	readMaterials: () => StoredMaterials | Promise<StoredMaterials>,
): Promise<ReadonlyMap<unknown, number>> {
	const kept = (await read(projectPath))[paths.relative(projectPath, scenePath)] ?? [];
	if (kept.length === 0) {
		return new Map();
	}
	const present = await readMaterials();
	const returned = kept.filter((number) => present.has(number));
	for (const number of returned) {
		editor.layout.console.warn(
			`The file of the material "${present.get(number)?.name}" is back. The scene keeps the look that it got meanwhile: drop the file on objects to give them its look.`,
		);
	}
	return new Map(returned.map((number) => [number, UniqueNumber.Get()]));
}
