import { digests, files, images, paths } from "desktop-shell/page";
import type { PlainRecord } from "korvale";
import * as extraction from "korvale-editor-cli";
import type { EditorWindow } from "../../editor/editor-window.ts";
import { isProjectTrusted } from "../../tools/project-trust.ts";
import { askWeb } from "../../tools/web/ask-web.ts";

/** What the extraction of textures asks of this window. */
function getImageTools({ state, layout }: EditorWindow): extraction.ImageTools {
	return {
		files,
		measure: images.metadata,
		md5: digests.md5,
		async download(url) {
			if (!state.projectPath || !(await isProjectTrusted(paths.dirname(state.projectPath)))) {
				throw new Error("You have not trusted the project, so nothing is loaded from the web for it.");
			}
			return askWeb("getBytes", { url, mayBePlain: true });
		},
		fail: (message) => layout.console.error(message),
	};
}

/** Gives the textures within a node material files of their own, and changes its record so. Returns the files' paths. */
export const extractNodeMaterialTextures = (editor: EditorWindow, options: { materialData: PlainRecord; assetsDirectory: string }) =>
	extraction.extractNodeMaterialTextures(getImageTools(editor), options);

export const extractParticleSystemTextures = (editor: EditorWindow, particleSystem: PlainRecord, options: { assetsDirectory: string }) =>
	extraction.extractParticleSystemTextures(getImageTools(editor), particleSystem, options);

export const extractNodeParticleSystemSetTextures = (
	editor: EditorWindow,
	options: { particlesData: PlainRecord; assetsDirectory: string },
) => extraction.extractNodeParticleSystemSetTextures(getImageTools(editor), options);

/** All that an exported scene's records hold. Returns the files' paths below the folder of all games. */
export async function extractSceneTextures(editor: EditorWindow, record: PlainRecord, assetsDirectory: string): Promise<string[]> {
	const isNodeMaterial = ({ customType }: PlainRecord) => customType === "KORVALE.NodeMaterial";
	const particles: PlainRecord[] = record.particleSystems ?? [];
	const materials: PlainRecord[] = (record.materials ?? []).filter(isNodeMaterial);
	const sets: PlainRecord[] = (record.meshes ?? []).flatMap((mesh: PlainRecord) => mesh.nodeParticleSystemSet ?? []);
	const extracted = await Promise.all([
		...particles.map(async (system) => (await extractParticleSystemTextures(editor, system, { assetsDirectory }))?.relativePath ?? []),
		...materials.map((materialData) => extractNodeMaterialTextures(editor, { materialData, assetsDirectory })),
		...sets.map((particlesData) => extractNodeParticleSystemSetTextures(editor, { particlesData, assetsDirectory })),
	]);
	return extracted.flat();
}
