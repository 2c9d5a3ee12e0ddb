import { files, paths } from "desktop-shell/page";
import type { PlainRecord, Scene } from "korvale";
import { isAsset } from "../../assets/index.ts";
import type { EditorWindow } from "../../editor/editor-window.ts";
import { forgetPreviousNames, getPreviousNames, mayBeFileOf } from "../../kinds/animation-group.ts";
import { onAssetRewrittenObservable } from "../../tools/asset-broadcasts.ts";
import { reasonOf } from "../../tools/reason.ts";
import { listOwn } from "../../tools/scene/contents.ts";
import { toast } from "../../ui/toaster.tsx";
import { listFiles } from "../export/files.ts";

/** A reference to a group in the text of a cinematic. It can't match inside other texts, where quotation marks are escaped. */
const groupName = /("animationGroup"\s*:\s*)("(?:[^"\\]|\\.)*")/g;

const parse = (text: string): PlainRecord | null => {
	try {
		return JSON.parse(text);
	} catch {
		return null;
	}
};

/**
 * Updates the names of renamed animation groups in all cinematics, after the scene was saved. Names that could also refer to
 * another group of the project aren't replaced.
 */
export async function followRenamedGroups({ layout: { console } }: EditorWindow, scene: Scene, projectFolder: string): Promise<void> {
	const names = new Map<string, string | null>();
	const groups = listOwn(scene, "animationGroups");
	for (const group of groups) {
		for (const oldName of getPreviousNames(group)) {
			names.set(oldName, names.has(oldName) ? null : group.name);
		}
	}
	if (names.size === 0) {
		return;
	}
	const folder = paths.join(projectFolder, "assets");
	const assets = [...(await listFiles(folder)).keys()].map((name) => paths.join(folder, name));
	for (const taken of await findTaken(assets, [...names.keys()])) {
		names.set(taken, null);
	}
	const left: string[] = [];
	for (const path of assets.filter((path) => isAsset(path, "cinematic"))) {
		try {
			if (!(await renameIn(path, names))) {
				console.warn(`An animation group was renamed, and another has its former name. Choose the right one in ${path}.`);
				left.push(paths.basename(path));
			}
		} catch (error) {
			console.error(`"${path}" still names renamed animation groups by their former names: ${reasonOf(error)}`);
			left.push(paths.basename(path));
		}
	}
	for (const group of groups) {
		forgetPreviousNames(group);
	}
	if (left.length > 0) {
		const description = `Choose the right ones in ${left.join(", ")}. The console says why.`;
		toast.warning("Cinematics may have lost an animation group", { description, duration: 10_000 });
	}
}

/** The names that groups in any scene of the project have. */
async function findTaken(assets: readonly string[], names: readonly string[]): Promise<string[]> {
	const candidates = assets.filter((path) => {
		const [entry = "", folder] = path.split("/").toReversed();
		return folder === "animationGroups" && names.some((name) => mayBeFileOf(entry, name));
	});
	const contents = await files.readMany(candidates);
	const taken = contents.map((content) => (content instanceof Error ? null : parse(new TextDecoder().decode(content))?.name));
	return names.filter((name) => taken.includes(name));
}

/** False if the cinematic contains a name that could refer to several groups. */
async function renameIn(path: string, names: ReadonlyMap<string, string | null>): Promise<boolean> {
	const before = await files.readText(path);
	let isClear = true;
	const after = before.replaceAll(groupName, (said: string, key: string, value: string) => {
		const name = names.get(JSON.parse(value));
		isClear &&= name !== null;
		return name ? key + JSON.stringify(name) : said;
	});
	if (after !== before) {
		if ((await files.stat(path))?.isReadOnly) {
			throw new Error("it is read-only");
		}
		// Notify first, so that a tab with this cinematic doesn't take this for a change by others.
		onAssetRewrittenObservable.notify({ path, before: parse(before), after: parse(after) });
		await files.write(path, after);
	}
	return isClear;
}
