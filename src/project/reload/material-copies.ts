import { type AssetContainer, Material, type PlainRecord, type Scene } from "korvale";
import { isNode } from "../../tools/guards/nodes.ts";
import { readWithoutPreview } from "../../tools/scene/animation-preview.ts";
import { listShown } from "../../tools/scene/contents.ts";
import { listMaterials, type StoredMaterials } from "../material-files.ts";
import { getSceneFiles } from "../scene-files.ts";
import { changeLook, completeLook } from "./replace-material.ts";

// Each link has copies of its materials, since animations and scripts of a game change them one by one. Those that come from one
// ".material" file look alike all the same: as the edited scene's own material of that file, else as the file says.

interface Source {
	/** The file's number. The copy may have had to take another one. */
	uniqueId: number;
	/** The scene's own material whose look the copy has; absent if it has that of the file. */
	own?: Material;
}

const sources = new WeakMap<Material, Source>();

/** Remembers from which files the materials of a new link come. Call it before these get new ids. */
export function noteMaterialFiles({ materials, scene }: AssetContainer, files: StoredMaterials): void {
	const known = getSceneFiles(scene).materials;
	for (const material of materials) {
		const { uniqueId } = material;
		const stored = files.get(uniqueId);
		if (stored) {
			sources.set(material, { uniqueId });
			known.set(uniqueId, known.get(uniqueId) ?? { stored });
		}
	}
}

/** The number of the file from which a link's material comes. */
export const getFileNumber = (copy: Material): number | undefined => sources.get(copy)?.uniqueId;

/** All copies in linked scenes of the material in this file. */
export const listCopies = (scene: Scene, uniqueId: number): Material[] =>
	listShown(scene, "materials").filter((material) => getFileNumber(material) === uniqueId);

const applyLook = (copy: Material, look: PlainRecord, source: Source): unknown => sources.set(changeLook(copy, look), source);

/** Gives copies the look that their file has now. Returns how many there are. */
export function applyFileLook(scene: Scene, stored: PlainRecord): number {
	const { uniqueId } = stored;
	const copies = listCopies(scene, uniqueId);
	if (copies.length > 0) {
		const look = completeLook(stored);
		const known = getSceneFiles(scene).materials;
		known.set(uniqueId, { ...known.get(uniqueId), stored });
		for (const copy of copies) {
			applyLook(copy, look, { uniqueId });
		}
	}
	return copies.length;
}

/** Tells whether an edit may have changed a material. If another object was edited, such as a texture, it may be part of any material. */
function createTest(edited: ReadonlySet<object> | null): (material: Material) => boolean {
	const isPart = (object: object) => !isNode(object) && !(object instanceof Material);
	return edited && ![...edited].some(isPart) ? (material) => edited.has(material) : () => true;
}

/**
 * Gives copies in linked scenes the look of the scene's own materials, without previewed animations. `edited`: only checks these
 * objects, and materials that were added or removed.
 */
export function followMaterials(scene: Scene, edited: ReadonlySet<object> | null = null): void {
	const copies = listShown(scene, "materials").filter((material) => sources.has(material));
	const present = new Map((copies.length > 0 ? listMaterials(scene) : []).map((material) => [material.uniqueId, material]));
	const isEdited = createTest(edited);
	const looks = new Map<Material, PlainRecord>();
	for (const copy of copies) {
		const { uniqueId, own: before } = sources.get(copy)!; // the others were left out
		const own = present.get(uniqueId);
		if (own && (own !== before || isEdited(own))) {
			const look = looks.get(own) ?? readWithoutPreview(() => own.serialize());
			looks.set(own, look);
			applyLook(copy, look, { uniqueId, own });
		} else if (!own && before) {
			// The scene itself has no such material any more, so the copy looks like the file again.
			applyLook(copy, completeLook(getSceneFiles(scene).materials.get(uniqueId)!.stored), { uniqueId }); // noted with the copy
		}
	}
}
