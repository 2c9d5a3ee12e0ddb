import { paths } from "desktop-shell/page";
import type { EditorWindow } from "../editor/editor-window.ts";
import { findPresent, listRecordedMoves, recordMoves } from "../project/moves/asset-moves.ts";
import { followListedMoves } from "../project/moves/follow-others.ts";
import { rewriteSoon } from "../project/moves/rewrite-references.ts";

const sizes = [1, 2, 4, 8, 12, 16, 24];
const sizeInName = /(?<=_)\d+(?=k(?![a-z0-9]))/i;

/** The names that files of an asset have in other sizes: "wood_2k.jpg" for "wood_4k.jpg". */
const listOtherSizes = (path: string): [other: string, path: string][] => {
	const [folder, name] = [paths.dirname(path), paths.basename(path)];
	const others = sizeInName.test(name) ? sizes.map((size) => `${folder}/${name.replace(sizeInName, String(size))}`) : [];
	return others.filter((other) => other !== path).map((other) => [other, path]);
};

/** Lets all that used an asset in a size that is gone use the imported files: names in the project. */
export async function replaceOtherSizes(editor: EditorWindow, projectFolder: string, imported: readonly string[]): Promise<void> {
	const candidates = new Map(imported.flatMap(listOtherSizes));
	const [known, isPresent] = [await listRecordedMoves(projectFolder), await findPresent(projectFolder, candidates.keys())];
	const moves = new Map([...candidates].filter(([other]) => !known.has(other) && !isPresent(other)));
	if (moves.size > 0) {
		await recordMoves(projectFolder, moves, async () => []);
		await followListedMoves(editor.layout.preview.scene!, projectFolder); // a project is open
		rewriteSoon(editor, projectFolder);
	}
}
