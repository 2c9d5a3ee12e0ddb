import { type AssetContainer, Material, type PlainRecord, type Scene } from "korvale";
import { UnreadMaterial } from "../../kinds/mesh/unread-material.ts";
import { digestRecord } from "../../tools/digest.ts";
import { isNode } from "../../tools/guards/nodes.ts";
import { getProjectAssetsRootUrl } from "../../tools/project-configuration.ts";
import { readWithoutPreview } from "../../tools/scene/animation-preview.ts";
import { findOwn, listOwn, listShown } from "../../tools/scene/contents.ts";
import { findStoredMaterials } from "../material-files.ts";
import { findMovedPathsHere, nameByPresentPaths } from "../moves/asset-moves.ts";
import { getSceneFiles } from "../scene-files.ts";
import { changeLook, completeLook } from "./replace-material.ts";

// Each link has copies of its materials, since animations and scripts of a game change them one by one. Those that come from one
// ".material" file look alike all the same: as the edited scene's own material of that file, else as the file says.

interface Source {
	/** The file's number. The copy may have had to take another one. */
	uniqueId: number;
	/** The scene's own material, once the copy looks as that does. */
	own?: Material;
}

const sources = new WeakMap<Material, Source>();

/** Digests of what files said when something was last read from them for a link, by their numbers. */
const seenContents = new WeakMap<Scene, Map<number, number>>();

function noteContent(scene: Scene, record: PlainRecord): void {
	const contents = seenContents.get(scene) ?? new Map<number, number>();
	seenContents.set(scene, contents.set(record.uniqueId, digestRecord(record)));
}

/** Whether the scene has seen another version of a material's file. */
function isNews(scene: Scene, record: PlainRecord): boolean {
	const before = seenContents.get(scene)?.get(record.uniqueId) ?? getSceneFiles(scene).materialContents.get(record.uniqueId);
	return before !== undefined && before !== digestRecord(record);
}

/** What others have made of the files whose materials the scene shows. */
export async function findChangedMaterialFiles(scene: Scene, projectFolder: string): Promise<PlainRecord[]> {
	if (!seenContents.has(scene) && getSceneFiles(scene).materialContents.size === 0) {
		return [];
	}
	const stored = await findStoredMaterials(projectFolder, () => {});
	return [...stored.values()].filter((record) => isNews(scene, record));
}

/**
 * Says of the materials that a link has brought from which files they are: they must still have the numbers of their own scene.
 * Returns what these files say, as far as the scene has seen other versions of them.
 */
export function noteMaterialFiles({ materials, scene }: AssetContainer, stored: ReadonlyMap<number, PlainRecord>): PlainRecord[] {
	const news: PlainRecord[] = [];
	for (const material of materials) {
		const { uniqueId } = material;
		const record = stored.get(uniqueId);
		if (record) {
			if (isNews(scene, record)) {
				news.push(record);
			}
			sources.set(material, { uniqueId });
			noteContent(scene, record);
		}
	}
	return news;
}

/** The number of the file from which a link's material comes. */
export const getFileNumber = (copy: Material): number | undefined => sources.get(copy)?.uniqueId;

/** What links show of the material with this file. */
export const listCopies = (scene: Scene, uniqueId: number): Material[] =>
	listShown(scene, "materials").filter((material) => getFileNumber(material) === uniqueId);

const applyLook = (copy: Material, look: PlainRecord, source: Source): unknown => sources.set(changeLook(copy, look), source);

/** Gives copies the look that their file has now. Returns how many there are. */
export function applyFileLook(scene: Scene, record: PlainRecord): number {
	const copies = listCopies(scene, record.uniqueId);
	if (copies.length > 0) {
		const look = completeLook(record);
		noteContent(scene, record);
		for (const copy of copies) {
			applyLook(copy, look, { uniqueId: record.uniqueId });
		}
	}
	return copies.length;
}

/** What an edit has touched that is neither node nor material may be part of any material, such as a texture. */
function createTest(edited: ReadonlySet<object> | null): (material: Material) => boolean {
	const isPart = (object: object) => !isNode(object) && !(object instanceof Material);
	return edited && ![...edited].some(isPart) ? (material) => edited.has(material) : () => true;
}

interface Behind {
	/** Copies that may look otherwise than the scene's own material, by that one. */
	followers: Map<Material, Material[]>;
	/** Numbers of files whose material the scene had itself, and has no more. */
	left: Set<number>;
}

function findBehind(scene: Scene, edited: ReadonlySet<object> | null): Behind {
	const [followers, left] = [new Map<Material, Material[]>(), new Set<number>()];
	const copies = listShown(scene, "materials").filter((material) => sources.has(material));
	const readable = copies.length > 0 ? listOwn(scene, "materials").filter((material) => !(material instanceof UnreadMaterial)) : [];
	const present = new Map(readable.map((material) => [material.uniqueId, material]));
	const isEdited = createTest(edited);
	for (const copy of copies) {
		const { uniqueId, own: before } = sources.get(copy)!; // the others were left out
		const own = present.get(uniqueId);
		if (own && (own !== before || isEdited(own))) {
			followers.set(own, [...(followers.get(own) ?? []), copy]);
		} else if (!own && before) {
			left.add(uniqueId);
		}
	}
	return { followers, left };
}

/**
 * Lets the copies follow the scene's own materials, as these are without any preview: all of them, or those that an edit has
 * touched and those that have come or gone since.
 */
export async function followMaterials(scene: Scene, edited: ReadonlySet<object> | null = null): Promise<void> {
	const { followers, left } = findBehind(scene, edited);
	if (followers.size > 0) {
		const looks = readWithoutPreview(() => [...followers.keys()].map((own) => own.serialize()));
		for (const [index, [own, copies]] of [...followers].entries()) {
			for (const copy of copies) {
				applyLook(copy, looks[index]!, { uniqueId: own.uniqueId, own });
			}
		}
	}
	const root = getProjectAssetsRootUrl();
	if (left.size > 0 && root) {
		const [stored, moves] = await Promise.all([findStoredMaterials(root, () => {}), findMovedPathsHere()]);
		for (const record of [...left].flatMap((uniqueId) => stored.get(uniqueId) ?? [])) {
			if (!findOwn(scene, "materials", "uniqueId", record.uniqueId)) {
				applyFileLook(scene, nameByPresentPaths(record, moves));
			}
		}
	}
}
