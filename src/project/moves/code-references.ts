import { files, paths } from "desktop-shell/page";
import { scriptIndexMark } from "korvale-editor-cli";
import { isAsset } from "../../assets/index.ts";
import { getExportedName } from "../export/exported-scene.ts";
import type { MovedPath } from "./rewrite/replace-paths.ts";

/** A text in the game's code that seems to name a moved asset. */
export interface CodeReference {
	source: string;
	text: string;
	/** What it should be now. */
	present: string;
}

const extensions = ["ts", "tsx", "js", "jsx", "vue"];

const ending = /\.[jt]sx?$/;

/** Scripts import each other relative to their own folders, mostly without the ending. */
function translateImport(text: string, source: string, [oldPath, newPath]: MovedPath): string | undefined {
	const folder = paths.dirname(source);
	const named = paths.join(folder, text).replace(ending, "");
	const former = oldPath.replace(ending, "");
	if (named !== former && !paths.isInside(former, named)) {
		return undefined;
	}
	const present = paths.relative(folder, newPath.replace(ending, "") + named.slice(former.length));
	return (present.startsWith(".") ? present : `./${present}`) + (ending.exec(text)?.[0] ?? "");
}

/** The text that should replace one in the code if it refers to a moved asset. */
function translate(text: string, source: string, move: MovedPath): string | undefined {
	if (/^\.\.?\//.test(text)) {
		return translateImport(text, source, move);
	}
	const [oldPath, newPath] = move;
	const [before, after] = text.split(oldPath);
	if (after !== undefined && /(^|\/)$/.test(before!) && /^($|[/?#])/.test(after)) {
		return text.replace(oldPath, () => newPath);
	}
	// Games load scenes by their names.
	const [oldName, newName] = [getExportedName(oldPath), getExportedName(newPath)];
	const isNamed = isAsset(oldPath, "scene") && oldName !== newName && text.replace(/^(.*\/)?scene\/|\.korvale$/g, "") === oldName;
	return isNamed ? text.replace(oldName, () => newName) : undefined;
}

/** The files with the game's code, by their paths in the project. */
export const listCode = (projectFolder: string): Promise<string[]> =>
	files.glob(
		extensions.map((extension) => `src/**/*.${extension}`),
		{ cwd: projectFolder, nodir: true },
	);

/**
 * Finds texts in the game's code that seem to refer to moved assets. They aren't replaced, because a word that is also the name of a scene
 * may mean something else.
 */
export async function findCodeReferences(projectFolder: string, moves: readonly MovedPath[]): Promise<CodeReference[]> {
	const sources = await listCode(projectFolder);
	const findings = await Promise.all(
		sources.sort().map(async (source) => {
			const code = await files.readText(paths.join(projectFolder, source)).catch(() => "");
			if (code.includes(scriptIndexMark)) {
				return []; // it is written anew
			}
			const texts = new Set([...code.matchAll(/(["'`])([^"'`\n]+)\1/g)].map(([, , text]) => text!));
			return [...texts].flatMap((text) => {
				const present = moves.map((move) => translate(text, source, move)).find((found) => found !== undefined);
				return present === undefined ? [] : [{ source, text, present }];
			});
		}),
	);
	return findings.flat();
}
