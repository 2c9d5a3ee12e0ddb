import { files, system } from "desktop-shell/page";
import type { Scene } from "korvale";
import type { EditorWindow } from "../../editor/editor-window.ts";
import { UnreadMaterial } from "../../kinds/mesh/unread-material.ts";
import { decodeText, readFiles } from "../load/read-files.ts";
import { getSceneFiles } from "../scene-files.ts";

/** Installed packages are not the user's, exported materials have textures of their own, and scenes hold no such files. */
const ignored = ["**/node_modules/**", "public/scene/**", "**/*.scene/**"];

/**
 * Brings the project's material files in line with the materials of the scene that came from them. False when one could
 * not be.
 */
export async function refreshMaterialFiles(editor: EditorWindow, scene: Scene, projectPath: string): Promise<boolean> {
	const { console } = editor.layout;
	const { materialsSeenAt } = getSceneFiles(scene);
	const found = await files.glob("**/*.material", { cwd: projectPath, ignore: ignored, absolute: true, nodir: true });
	const known = [...scene.materials, ...scene.multiMaterials].filter((material) => !(material instanceof UnreadMaterial));
	const materials = new Map(known.map((material) => [material.uniqueId, material]));
	let isComplete = true;
	for await (const { path, content } of readFiles(found)) {
		try {
			const text = decodeText(content);
			const uniqueId: unknown = JSON.parse(text)?.uniqueId;
			const material = typeof uniqueId === "number" && uniqueId !== 0 ? materials.get(uniqueId) : undefined;
			const changed = material && JSON.stringify(material.serialize(), null, "\t");
			if (changed && changed !== text) {
				if (await moveNewerToTrash(path, materialsSeenAt)) {
					console.warn(`"${path}" was changed by another program. That version is in the trash now.`);
				}
				await files.write(path, changed);
			}
		} catch (error) {
			isComplete = false;
			console.error(`Failed to update material file "${path}": ${error instanceof Error ? error.message : error}`);
		}
	}
	return isComplete;
}

/** Somebody else's work since then is not ours to destroy. */
async function moveNewerToTrash(path: string, seenAt: number): Promise<boolean> {
	const status = await files.stat(path);
	if (!status || status.modified <= seenAt) {
		return false;
	}
	if (!system.trash([path])) {
		throw new Error("another program has changed it, and that version can't be moved to the trash");
	}
	return true;
}
