import { files, paths } from "desktop-shell/page";
import { isAsset } from "../../assets/index.ts";
import { getExportedName } from "../export/exported-scene.ts";

interface Move {
	/** Absolute paths. */
	from: string;
	to: string;
}

const extensions = ["ts", "tsx", "js", "jsx", "vue"];

/** The text that should replace one in the code if it refers to a moved asset. */
function translate(text: string, projectFolder: string, { from, to }: Move): string | undefined {
	const [oldPath, newPath] = [paths.relative(projectFolder, from), paths.relative(projectFolder, to)];
	const [before, after] = text.split(oldPath);
	if (after !== undefined && /(^|\/)$/.test(before!) && /^($|[/?#])/.test(after)) {
		return text.replace(oldPath, () => newPath);
	}
	// Games load scenes by their names.
	const [oldName, newName] = [getExportedName(from), getExportedName(to)];
	const isNamed = isAsset(from, "scene") && oldName !== newName && text.replace(/^(.*\/)?scene\/|\.korvale$/g, "") === oldName;
	return isNamed ? text.replace(oldName, () => newName) : undefined;
}

/**
 * Finds texts in the game's code that seem to refer to moved assets, and describes each in a sentence. They aren't replaced,
 * because a word that is also the name of a scene may mean something else.
 */
export async function findCodeReferences(projectFolder: string, moves: readonly Move[]): Promise<string[]> {
	const sources = await files.glob(
		extensions.map((extension) => `src/**/*.${extension}`),
		{ cwd: projectFolder, nodir: true },
	);
	const findings = await Promise.all(
		sources.sort().map(async (source) => {
			const code = await files.readText(paths.join(projectFolder, source)).catch(() => "");
			const texts = new Set([...code.matchAll(/(["'`])([^"'`\n]+)\1/g)].map(([, , text]) => text!));
			return [...texts].flatMap((text) => {
				const present = moves.map((move) => translate(text, projectFolder, move)).find((found) => found !== undefined);
				return present === undefined ? [] : [`"${source}" says "${text}", which is "${present}" now.`];
			});
		}),
	);
	return findings.flat();
}
