import { files, paths } from "desktop-shell/page";
import type { Material, PlainRecord } from "korvale";
import { toTextAsRead } from "../kinds/files/unread-values.ts";
import { withNewIds } from "../tools/new-ids.ts";
import { ifMissing } from "../tools/reason.ts";
import { findOwn } from "../tools/scene/contents.ts";
import { noteOtherEdit } from "../tools/undoredo.ts";
import { AssetCopier } from "./asset-copier.ts";
import { decodeText, parseRecord, readFiles } from "./load/read-files.ts";
import { findMaterialFile, isEditedMaterial, rememberMaterial, toMaterialText } from "./material-files.ts";
import { wearInstead } from "./reload/replace-material.ts";

/** Scenes that were copied in a file manager have materials with the same numbers. */
async function isInOtherScene(root: string, uniqueId: number, scenePath: string | null): Promise<boolean> {
	const names = await files.glob("**/*.scene/meshes/*.json", { cwd: root, ignore: ["**/node_modules/**"], nodir: true });
	const others = names.filter((name) => !scenePath || !paths.isInside(scenePath, paths.join(root, name)));
	for await (const { content } of readFiles(root, others)) {
		if (!(content instanceof Error) && decodeText(content).includes(`${uniqueId}`)) {
			return true;
		}
	}
	return false;
}

/** From now on, the scene's material is the one of this file, and so is what has worn the file before. */
function goOnWith(material: Material, stored: PlainRecord): void {
	const worn = findOwn(material.getScene(), "materials", "uniqueId", stored.uniqueId);
	if (worn && worn !== material) {
		wearInstead(worn, material);
		worn.dispose();
	}
	material.uniqueId = stored.uniqueId;
	rememberMaterial(material, stored);
	noteOtherEdit({ object: material });
}

interface Questions {
	/** The material has changed since it got another file. Which of the two the scene follows has its look with the next save. */
	askToGoOn(formerPath: string): Promise<boolean>;
	/** The file holds another material. Does this one take its place wherever that is worn, also in other scenes? */
	askToReplace(): Promise<boolean>;
}

/** Writes a material of the open scene to a file. Returns whether that must be shown anew, since others wear it. */
export async function exportMaterial(
	material: Material,
	path: string,
	root: string | null,
	scenePath: string | null,
	{ askToGoOn, askToReplace }: Questions,
): Promise<boolean> {
	const record: PlainRecord = JSON.parse(toMaterialText(material));
	const write = (record: PlainRecord) => files.write(path, `${toTextAsRead(record, "    ")}\n`);
	if (!root || !paths.isInside(root, path)) {
		await write(record);
		return false;
	}
	// If the material has a file already, that keeps its id: of two files with the same id, the scene would only use one.
	const own = await new AssetCopier(root).separateRecord(record, path);
	if (own === record) {
		let stored = record;
		const replaced = parseRecord(await files.readText(path).catch(ifMissing("")));
		const isOther =
			replaced !== null && replaced.uniqueId !== record.uniqueId && (await findMaterialFile(root, replaced.uniqueId)) === path;
		if (isOther && (await askToReplace())) {
			stored = { ...record, id: replaced.id, uniqueId: replaced.uniqueId };
		} else if (!(await files.exists(path)) && (await isInOtherScene(root, material.uniqueId, scenePath))) {
			stored = { ...withNewIds(record), id: record.id };
		}
		await write(stored);
		stored === record ? rememberMaterial(material, record) : goOnWith(material, stored);
		return false;
	}
	const former = isEditedMaterial(material) && (await findMaterialFile(root, material.uniqueId));
	const isGoingOn = former && (await askToGoOn(former));
	await write(own);
	isGoingOn && goOnWith(material, own);
	return !isGoingOn;
}
