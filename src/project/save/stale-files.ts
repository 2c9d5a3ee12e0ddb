import { files, paths } from "desktop-shell/page";
import { digestBytes } from "../../tools/digest.ts";
import { decodeText } from "../load/read-files.ts";
import type { SceneFiles } from "../scene-files.ts";
import { isMergedDecalFile, isSceneSubfolder } from "../scene-folder.ts";

/** What becomes of files that the saved scene doesn't need. */
export interface StaleFiles {
	/** Of objects that were removed here. */
	removed: string[];
	/** Put here by others, and no part of a scene: the folder does without them, but they are not ours to destroy. */
	foreign: string[];
	/** Objects that another window or program has added since this one looked. They stay, with their data. */
	added: string[];
}

const isText = (name: string) => name.endsWith(".json");
const folderOf = (name: string) => name.slice(0, name.indexOf("/"));

/** `names` are relative to the scene folder. */
export async function findStaleFiles(scenePath: string, names: string[], known: SceneFiles): Promise<StaleFiles> {
	const changed = await findFiles(scenePath, names, (name, content) => {
		const digest = known.digests.get(name);
		return digest !== undefined && digestBytes(content) !== digest;
	});
	const isOwn = (name: string) => (known.own.has(name) && !changed.has(name)) || isMergedDecalFile(name);
	const removed = names.filter(isOwn);
	const foreign = names.filter((name) => !isOwn(name));

	const isNew = (name: string) => known.seen !== null && !known.seen.has(name) && isSceneSubfolder(folderOf(name));
	const objects = await findFiles(scenePath, foreign.filter(isNew), (_, content) => isObject(content));
	if (objects.size + known.added.size === 0) {
		return { removed, foreign, added: [] };
	}
	// Nobody here knows which geometry, bones and so on the new objects use: all of it stays this time.
	const isAdded = (name: string) => objects.has(name) || (isNew(name) && !isText(name));
	return {
		removed: removed.filter((name) => isText(name) && folderOf(name) !== "skeletons"),
		foreign: foreign.filter((name) => !isAdded(name)),
		added: foreign.filter(isAdded),
	};
}

/** Geometry may be large, and nothing would be learned from it. */
async function findFiles(
	scenePath: string,
	names: string[],
	matches: (name: string, content: Uint8Array) => boolean,
): Promise<Set<string>> {
	const texts = names.filter(isText);
	const contents = await files.readMany(texts.map((name) => paths.join(scenePath, name)));
	return new Set(
		texts.filter((name, index) => {
			const content = contents[index]!;
			return !(content instanceof Error) && matches(name, content);
		}),
	);
}

function isObject(content: Uint8Array): boolean {
	try {
		const record = JSON.parse(decodeText(content));
		return Boolean(record?.uniqueId ?? record?.id ?? record?.meshes?.length);
	} catch {
		return false;
	}
}
