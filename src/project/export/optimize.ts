import { files, images, paths } from "desktop-shell/page";
import type { PlainRecord } from "korvale";
import { extractedTexturesFolder } from "korvale-editor-cli";
import { getScaledName, getScaledSizes } from "korvale-editor-tools";
import { findAssetFacts, isAsset, isExportedAsset, namesOthers } from "../../assets/index.ts";
import type { EditorWindow } from "../../editor/editor-window.ts";
import { reasonOf } from "../../tools/reason.ts";
import { type CompressOptions, compressFileToKtx, isNewerThan } from "../compress.ts";
import { listFiles } from "../list-files.ts";
import { decodeText, readFiles } from "../load/read-files.ts";
import { listCode } from "../moves/code-references.ts";
import { extractAssetTextures } from "./extract-textures.ts";

// Smaller and compressed copies of textures, from which games choose. Only optimized exports create them.

interface OptimizeOptions extends CompressOptions {
	/** The folder of the exported scenes. */
	exportFolder: string;
	/** Takes all files that the export needs. */
	exportedAssets: string[];
}

/** Derives all that a copied asset can have. */
export async function optimizeAsset(editor: EditorWindow, path: string, options: OptimizeOptions): Promise<void> {
	await compressFileToKtx(editor, path, options);
	if (isAsset(path, "image", "bitmap")) {
		await processExportedTexture(editor, path, options);
	} else if (findAssetFacts(path)?.holdsTextures) {
		await processTextures(editor, path, options);
	}
	// Otherwise a cancelled conversion would count as finished.
	options.cancellationToken?.check();
}

/** Makes the copies for medium and low quality. */
async function processExportedTexture(editor: EditorWindow, path: string, options: OptimizeOptions): Promise<void> {
	const { force, exportedAssets, cancellationToken } = options;
	const { console } = editor.layout;
	const size = await images.metadata(path).catch(reasonOf);
	if (typeof size === "string" || !size.width || !size.height) {
		const reason = typeof size === "string" ? size : "it has no size";
		console.warn(`Games have "${paths.basename(path)}" only as it is, since it can't be scaled: ${reason}`);
		return;
	}
	for (const scaled of getScaledSizes(size)) {
		cancellationToken?.check();
		const copy = getScaledName(path, scaled);
		const name = paths.basename(copy);
		exportedAssets.push(copy);
		if (force || !(await isNewerThan(copy, path))) {
			const line = await console.progress(`Exporting scaled image "${name}"`);
			try {
				await files.write(copy, await images.resize(path, scaled.width, scaled.height, undefined, "cover"));
				line.setState({ done: true, message: `Exported image scaled image "${name}"` });
			} catch (error) {
				line.setState({ error: true, message: `Failed to export image scaled image "${name}": ${reasonOf(error)}` });
				continue;
			}
		}
		await compressFileToKtx(editor, copy, options);
	}
}

/**
 * For exports that make no copies for medium and low quality. Of a changed image, those of earlier exports show the version before,
 * and games take the image itself where they are missing. `assets` are the originals, `exported` what games have of them.
 */
export async function prepareToRemoveScaled(assets: string, exported: string): Promise<(path: string) => Promise<void>> {
	/** By their image, without its extension. */
	const scaled = new Map<string, string[]>();
	for (const name of (await listFiles(exported)).keys()) {
		const [, image] = /^(.*)_\d+_\d+(?:\.\w+|-\w+\.ktx)$/.exec(name) ?? [];
		if (image !== undefined) {
			scaled.set(image, [...(scaled.get(image) ?? []), name]);
		}
	}
	return async (path) => {
		const copies = isAsset(path, "image", "bitmap") ? scaled.get(paths.relative(exported, path).replace(/\.[^.]*$/, "")) : undefined;
		for (const name of copies ?? []) {
			// An image of the user's own can have such a name.
			if (!(await files.exists(paths.join(assets, name)))) {
				await files.remove(paths.join(exported, name));
			}
		}
	};
}

/** The copy then names the new files. */
async function processTextures(editor: EditorWindow, path: string, options: OptimizeOptions) {
	const { exportFolder, exportedAssets } = options;
	const record = await files.readJson<PlainRecord | null>(path);
	const extracted = await extractAssetTextures(editor, record, paths.join(exportFolder, extractedTexturesFolder));
	if (extracted.length > 0) {
		await files.write(path, JSON.stringify(record));
	}
	const textures = extracted.map((name) => paths.join(exportFolder, name));
	exportedAssets.push(...textures);
	await Promise.all(textures.map((texture) => compressFileToKtx(editor, texture, options)));
}

/**
 * Each version of a model brings its images anew, and these stay in the project: undo, other scenes or git may need them. Games only get
 * those that something names. Call it when all scenes are exported.
 */
export async function listUnusedImages(projectFolder: string): Promise<Set<string>> {
	const listIn = async (folder: string) =>
		[...(await listFiles(paths.join(projectFolder, folder))).keys()].map((name) => paths.join(folder, name));
	const [assets, games, code] = await Promise.all([listIn("assets"), listIn("public/scene"), listCode(projectFolder)]);
	const isGenerated = (path: string) =>
		paths.basename(path).startsWith("editor-generated_") && isAsset(path, "image", "bitmap", "modelTexture");
	const unused = new Set(assets.filter(isGenerated).map((path) => paths.basename(path)));
	const readers = [
		...games.filter((path) => isAsset(path, "korvale")),
		...assets.filter((path) => isExportedAsset(path) && (namesOthers(path) || isAsset(path, "json"))),
		...code,
	];
	for await (const { content } of readFiles(projectFolder, unused.size > 0 ? readers : [])) {
		for (const name of content instanceof Error ? unused : (decodeText(content).match(/editor-generated_[\w-]+\.\w+/g) ?? [])) {
			unused.delete(name);
		}
	}
	return unused;
}

/** Removes assets of earlier exports, except for textures that exported files still name. */
export async function removeOrphanedAssets(exportFolder: string, exportedAssets: readonly string[]): Promise<void> {
	const exported = [...(await listFiles(exportFolder)).keys()];
	const readers = exported.filter((name) => isAsset(name, "korvale", "json") || findAssetFacts(name)?.holdsTextures);
	const contents = await files.readMany(readers.map((name) => paths.join(exportFolder, name)));
	const decoder = new TextDecoder();
	/** Without what follows the digest: textures stay with their compressed copies. */
	const pattern = new RegExp(`${extractedTexturesFolder}/[0-9a-f]{32}`, "g");
	const named = new Set(contents.flatMap((content) => (content instanceof Error ? [] : (decoder.decode(content).match(pattern) ?? []))));
	const isNamed = (name: string) => named.has(name.slice(0, extractedTexturesFolder.length + 1 + 32));
	const others = exported.filter((name) => name.startsWith("assets/") && !isNamed(name)).map((name) => paths.join(exportFolder, name));
	const kept = new Set(exportedAssets);
	await Promise.all(others.filter((path) => !kept.has(path)).map((path) => files.remove(path)));
}
