import { files, paths } from "desktop-shell/page";
import type { Scene } from "korvale";
import { isAsset } from "../../assets/index.ts";
import type { EditorWindow } from "../../editor/editor-window.ts";
import { mayBeFileOf, takePreviousNames } from "../../kinds/animation-group.ts";
import { onAssetRewrittenObservable } from "../../tools/asset-broadcasts.ts";
import { reasonOf } from "../../tools/reason.ts";
import { listOwn } from "../../tools/scene/contents.ts";
import { toast } from "../../ui/toaster.tsx";
import { listFiles } from "../list-files.ts";
import { parseRecord, readFiles } from "../load/read-files.ts";

/** Former name → new one; null if the former name could also refer to another group. */
type RenamedGroups = Map<string, string | null>;

/** A reference to a group in the text of a cinematic. It can't match inside other texts, where quotation marks are escaped. */
const groupName = /("animationGroup"\s*:\s*)("(?:[^"\\]|\\.)*")/g;

/**
 * Updates the names of renamed animation groups in all cinematics, after the scene was saved. Names that could also refer to
 * another group of the project aren't replaced.
 */
export async function followRenamedGroups({ layout: { console } }: EditorWindow, scene: Scene, projectFolder: string): Promise<void> {
	const renamed: RenamedGroups = new Map();
	for (const group of listOwn(scene, "animationGroups")) {
		for (const oldName of takePreviousNames(group)) {
			renamed.set(oldName, renamed.has(oldName) ? null : group.name);
		}
	}
	if (renamed.size === 0) {
		return;
	}
	const folder = paths.join(projectFolder, "assets");
	const assets = [...(await listFiles(folder)).keys()];
	await findTaken(folder, assets, renamed);
	const left: string[] = [];
	for (const name of assets.filter((name) => isAsset(name, "cinematic"))) {
		const path = paths.join(folder, name);
		try {
			await renameIn(path, renamed);
		} catch (error) {
			console.warn(`An animation group was renamed, but not in a cinematic: ${reasonOf(error)}. Choose the right one in ${path}.`);
			left.push(paths.basename(path));
		}
	}
	if (left.length > 0) {
		const description = `Choose the right ones in ${left.join(", ")}. The console says why.`;
		toast.warning("Cinematics may have lost an animation group", { description, duration: 10_000 });
	}
}

/** Looks for groups in all scenes of the project that have one of the former names. */
async function findTaken(folder: string, assets: string[], renamed: RenamedGroups): Promise<void> {
	const candidates = assets.filter((path) => {
		const [entry = "", subfolder] = path.split("/").toReversed();
		return subfolder === "animationGroups" && [...renamed.keys()].some((name) => mayBeFileOf(entry, name));
	});
	for await (const { content } of readFiles(folder, candidates)) {
		const name = parseRecord(content)?.name;
		if (renamed.has(name)) {
			renamed.set(name, null);
		}
	}
}

/** Fails if the cinematic contains a name that could refer to several groups. All others are replaced nevertheless. */
async function renameIn(path: string, renamed: RenamedGroups): Promise<void> {
	const before = await files.readText(path);
	let isClear = true;
	const after = before.replaceAll(groupName, (said: string, key: string, value: string) => {
		const name = renamed.get(JSON.parse(value));
		isClear &&= name !== null;
		return name ? key + JSON.stringify(name) : said;
	});
	if (after !== before) {
		if ((await files.stat(path))?.isReadOnly) {
			throw new Error("it is read-only");
		}
		// Notify first, so that a tab with this cinematic doesn't take this for a change by others.
		onAssetRewrittenObservable.notify({ path, before: parseRecord(before), after: parseRecord(after) });
		await files.write(path, after);
	}
	if (!isClear) {
		throw new Error("another group has the former name");
	}
}
