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

/** The same for whatever an asset holds. */
export async function extractAssetTextures(editor: EditorWindow, record: PlainRecord | null, assetsDirectory: string): Promise<string[]> {
	if (record?.customType === "KORVALE.NodeMaterial") {
		return extractNodeMaterialTextures(editor, { materialData: record, assetsDirectory });
	}
	return record?.customType === "KORVALE.NodeParticleSystemSet"
		? extraction.extractNodeParticleSystemSetTextures(getImageTools(editor), { particlesData: record, assetsDirectory })
		: [];
}

/** All that an exported scene's records hold. Returns the files' paths below the folder of all games. */
export async function extractSceneTextures(editor: EditorWindow, record: PlainRecord, assetsDirectory: string): Promise<string[]> {
	const { particleSystems = [], materials = [], meshes = [] }: Record<string, PlainRecord[]> = record;
	const graphs = [...materials, ...meshes.flatMap(({ nodeParticleSystemSet }) => nodeParticleSystemSet ?? [])];
	const extractFrom = (system: PlainRecord) => extraction.extractParticleSystemTextures(getImageTools(editor), system, { assetsDirectory });
	const extracted = await Promise.all([
		...particleSystems.map(async (system) => (await extractFrom(system))?.relativePath ?? []),
		...graphs.map((graph) => extractAssetTextures(editor, graph, assetsDirectory)),
	]);
	return extracted.flat();
}
