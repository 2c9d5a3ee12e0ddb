import { files, images, paths } from "desktop-shell/page";
import type { PlainRecord } from "korvale";
import { type CancellationToken, extractedTexturesFolder } from "korvale-editor-cli";
import { getScaledName, getScaledSizes } from "korvale-editor-tools";
import { findAssetFacts, isAsset } from "../../assets/index.ts";
import type { EditorWindow } from "../../editor/editor-window.ts";
import { compressFileToKtx, isNewerThan } from "../compress.ts";
import { extractNodeMaterialTextures, extractNodeParticleSystemSetTextures } from "./extract-textures.ts";
import { listFiles } from "./files.ts";

// Smaller and compressed copies of textures, from which games choose. Only optimized exports create them.

interface OptimizeOptions {
	/** The asset has changed, so its existing copies must be replaced. */
	force: boolean;
	/** The folder of the exported scenes. */
	exportFolder: string;
	/** Takes all files that the export needs. */
	exportedAssets: string[];
	pvrTexToolAbsolutePath?: string | undefined;
	cancellationToken?: CancellationToken | undefined;
}

/** Derives all that a copied asset can have. */
export async function optimizeAsset(editor: EditorWindow, path: string, options: OptimizeOptions): Promise<void> {
	await compressFileToKtx(editor, path, options);
	if (isAsset(path, "image", "bitmap")) {
		await processExportedTexture(editor, path, options);
	} else if (findAssetFacts(path)?.holdsTextures) {
		await extractAssetTextures(editor, path, options);
	}
	// Otherwise a cancelled conversion would count as finished.
	options.cancellationToken?.check();
}

/** Makes the copies for medium and low quality. */
export async function processExportedTexture(editor: EditorWindow, path: string, options: OptimizeOptions): Promise<void> {
	const { force, exportedAssets, cancellationToken } = options;
	const { console } = editor.layout;
	const { width, height } = await images.metadata(path);
	if (!width || !height) {
		console.error(`Failed to compute exported image "${path}". Image metadata is invalid.`);
		return;
	}
	for (const size of getScaledSizes({ width, height })) {
		cancellationToken?.check();
		const copy = getScaledName(path, size);
		const name = paths.basename(copy);
		exportedAssets.push(copy);
		if (force || !(await isNewerThan(copy, path))) {
			const line = await console.progress(`Exporting scaled image "${name}"`);
			try {
				await files.write(copy, await images.resize(path, size.width, size.height, undefined, "cover"));
				line.setState({ done: true, message: `Exported image scaled image "${name}"` });
			} catch {
				line.setState({ error: true, message: `Failed to export image scaled image "${name}"` });
				continue;
			}
		}
		await compressFileToKtx(editor, copy, options);
	}
}

/** Of a node material or a set of particles. The copy then names the new files. */
async function extractAssetTextures(editor: EditorWindow, path: string, options: OptimizeOptions) {
	const { exportFolder, exportedAssets } = options;
	const record = await files.readJson<PlainRecord>(path);
	const assetsDirectory = paths.join(exportFolder, extractedTexturesFolder);
	const extractions: Record<string, () => Promise<string[]>> = {
		"KORVALE.NodeMaterial": () => extractNodeMaterialTextures(editor, { materialData: record, assetsDirectory }),
		"KORVALE.NodeParticleSystemSet": () => extractNodeParticleSystemSetTextures(editor, { particlesData: record, assetsDirectory }),
	};
	const extracted = Object.hasOwn(extractions, record?.customType) ? await extractions[record.customType]!() : [];
	if (extracted.length > 0) {
		await files.write(path, JSON.stringify(record));
	}
	const textures = extracted.map((name) => paths.join(exportFolder, name));
	exportedAssets.push(...textures);
	await Promise.all(textures.map((texture) => compressFileToKtx(editor, texture, options)));
}

/** Removes assets of earlier exports, except for those to which exported files still refer. */
export async function removeOrphanedAssets(exportFolder: string, exportedAssets: readonly string[]): Promise<void> {
	const found = [...(await listFiles(exportFolder)).keys()];
	const named = await findNamedTextures(exportFolder, found);
	const kept = new Set([...exportedAssets, ...named]);
	const orphaned = found.filter((name) => name.startsWith("assets/")).map((name) => paths.join(exportFolder, name));
	await Promise.all(orphaned.filter((path) => !kept.has(path)).map((path) => files.remove(path)));
}

async function findNamedTextures(exportFolder: string, names: string[]): Promise<string[]> {
	const readers = names
		.filter((name) => isAsset(name, "korvale", "json") || findAssetFacts(name)?.holdsTextures)
		.map((name) => paths.join(exportFolder, name));
	const pattern = new RegExp(`${extractedTexturesFolder}/([0-9a-f]{32})\\.\\w+`, "g");
	const decoder = new TextDecoder();
	const contents = await files.readMany(readers);
	const textures = new Set(
		contents.flatMap((content) =>
			content instanceof Error ? [] : [...decoder.decode(content).matchAll(pattern)].map(([, digest]) => digest!),
		),
	);
	// With their compressed copies.
	const isNamed = (name: string) => name.startsWith(`${extractedTexturesFolder}/`) && textures.has(paths.basename(name).slice(0, 32));
	return names.filter(isNamed).map((name) => paths.join(exportFolder, name));
}
