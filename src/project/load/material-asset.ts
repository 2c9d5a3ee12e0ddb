import { paths } from "desktop-shell/page";
import { AssetContainer, Material, type Scene } from "korvale";
import { isRecord } from "../../kinds/files/unread-values.ts";
import { explainUnread } from "../../kinds/mesh/unread-material.ts";
import { numbersInFiles } from "../../loader/new-identity.ts";
import { raiseLightCount } from "../../tools/material/lights.ts";
import { getProjectAssetsRootUrl } from "../../tools/project-configuration.ts";
import { findOwnMaterial, getOwner, listShown } from "../../tools/scene/contents.ts";
import { separateLinkedIdentities } from "../identities.ts";
import { rememberMaterial } from "../material-files.ts";
import { readNumberedFile, readNumberedFiles } from "../numbered-files.ts";
import { wearInstead } from "../reload/replace-material.ts";

/** Gives new ids to materials of linked scenes that have the same ids as this one, as a load of the whole scene does. */
function giveWay(material: Material): void {
	const scene = material.getScene();
	const isNamesake = (other: Material) => other !== material && (other.id === material.id || other.uniqueId === material.uniqueId);
	for (const copy of listShown(scene, "materials").filter(isNamesake)) {
		const link = getOwner(copy);
		if (link) {
			const copies = new AssetContainer(scene);
			copies.materials.push(copy);
			separateLinkedIdentities(scene, link, copies);
		}
	}
}

/**
 * The material of a ".material" file. All meshes that use it share one, so it is read only when the scene doesn't have it yet.
 * Null without an open project. Fails, with the file's name, for files that hold no material.
 */
export async function loadImportedMaterial(scene: Scene, path: string): Promise<Material | null> {
	const root = getProjectAssetsRootUrl();
	if (!root) {
		return null;
	}
	const fail = (reason: string) => new Error(`"${paths.basename(path)}" is not a valid material: ${reason}.`);
	const record = await readNumberedFile(path).catch((error: Error) => {
		throw fail(error.message.replace(path, "it").replace(/\.$/, ""));
	});
	if (!isRecord(record)) {
		throw fail("it isn't a JSON object");
	}
	if (scene.isDisposed) {
		return null;
	}
	const { uniqueId } = record;
	const known = uniqueId && findOwnMaterial(scene, "uniqueId", uniqueId);
	if (known) {
		return known;
	}
	const material = Material.Parse(record, scene, root);
	if (!material) {
		throw fail(explainUnread(record, scene));
	}
	material.uniqueId = uniqueId || material.uniqueId;
	// This is also done when a scene is opened. Otherwise, the number of lights would change then.
	raiseLightCount(material);
	giveWay(material);
	rememberMaterial(material, record);
	return material;
}

/** What was taken to another scene as a file goes on wearing the project's own materials. */
export async function wearOwnFiles(scene: Scene, materials: readonly Material[]): Promise<void> {
	const root = getProjectAssetsRootUrl();
	const files = root && materials.length > 0 ? await readNumberedFiles(root, ".material", []) : null;
	for (const material of materials) {
		const [file] = files?.get(numbersInFiles.get(material)) ?? [];
		if (file?.record.customType === `KORVALE.${material.getClassName()}`) {
			const own = await loadImportedMaterial(scene, file.path);
			if (own) {
				wearInstead(material, own);
				material.dispose();
			}
		}
	}
}
