import { files, paths } from "desktop-shell/page";
import type { Scene, Texture } from "korvale";
import type { EditorWindow } from "../editor/editor-window.ts";
import { isTexture } from "../tools/guards/texture.ts";
import { getCompressedTexturesCliPath } from "../tools/local-storage.ts";
import { temporaryDirectoryName } from "../tools/project.ts";
import { reasonOf } from "../tools/reason.ts";
import { listShown } from "../tools/scene/contents.ts";
import { compressFileToKtx2, compressFileToKtxFormat } from "./compress.ts";
import { isCompressible, type KtxFormat } from "./ktx.ts";
import { readNote, writeNote } from "./notes.ts";

const indexName = ".textures-cache";

/** Texture name → modification time of the source whose copy is there, in milliseconds as text. */
type Index = Record<string, string>;

/** True while a check runs. */
export let processingCompressedTextures = false;

/** The decoder of ".ktx2" files comes with the engine and needs no start; plug-ins may call this all the same. */
export function initializeKtx2Decoder(_applicationPath: string): void {}

/**
 * Lets the viewport's textures show compressed copies of their images, or the images themselves, depending on the project's
 * settings. Missing and outdated copies are created. Calls during a check do nothing.
 */
export async function checkProjectCachedCompressedTextures(editor: EditorWindow): Promise<void> {
	if (processingCompressedTextures || !editor.state.projectPath) {
		return;
	}
	processingCompressedTextures = true;
	try {
		let scene: Scene | undefined;
		do {
			scene = editor.layout.preview.scene;
			await checkTextures(editor, editor.state.projectPath);
			// If another scene was opened during the check, its own call did nothing.
		} while (scene !== editor.layout.preview.scene);
	} finally {
		processingCompressedTextures = false;
	}
}

async function checkTextures(editor: EditorWindow, projectFile: string): Promise<void> {
	const { engine, scene } = editor.layout.preview;
	if (!engine?.isWebGL || !scene) {
		return;
	}
	const projectFolder = paths.dirname(projectFile);
	const index = (await readNote<Index>(projectFolder, indexName)) ?? {};
	const [format] = engine.getCaps().textureFormats as KtxFormat[];
	const copies: Copies = { folder: paths.join(projectFolder, temporaryDirectoryName, "textures"), index, format };
	const switched = new Set<string>();

	// This includes textures that are added during the check, when further calls do nothing.
	for (const texture of listShown(scene, "textures")) {
		if (!isTexture(texture) || !isCompressible(texture.name) || switched.has(texture.name) || !(await isLoaded(texture))) {
			continue;
		}
		const { name } = texture;
		const source = paths.join(projectFolder, name);
		// Names come from files, and a copy must not be written outside.
		if (paths.isAbsolute(name) || !paths.isInside(projectFolder, source)) {
			continue;
		}
		const path = await chooseTextureFile(editor, texture, source, copies);
		if (path && !texture.isDisposed) {
			texture.reload(path, { keepUrl: true });
			switched.add(name);
		}
	}
	await writeNote(projectFolder, indexName, index);
}

interface Copies {
	folder: string;
	index: Index;
	/** What PVRTexTool makes for this GPU; some GPUs take none of it. */
	format: KtxFormat | undefined;
}

/** The file that the texture should show instead; null if it shows the right one, or that can't be created. */
async function chooseTextureFile(editor: EditorWindow, texture: Texture, source: string, copies: Copies): Promise<string | null> {
	if (!editor.state.compressedTexturesEnabledInPreview) {
		return texture.getLoadedExtension().startsWith(".ktx") ? source : null;
	}
	try {
		return await makeCopy(editor, texture, source, copies);
	} catch (error) {
		editor.layout.console.warn(`Failed to compress texture "${texture.name}":`);
		editor.layout.console.error(reasonOf(error));
		return null;
	}
}

async function makeCopy(editor: EditorWindow, texture: Texture, source: string, { folder, index, format }: Copies): Promise<string | null> {
	const isPvrTexTool = editor.state.compressedTextureSoftware === "PVRTexTool";
	if (isPvrTexTool && !(format && getCompressedTexturesCliPath())) {
		return null;
	}
	const status = await files.stat(source);
	if (!status) {
		throw new Error(`${source} does not exist.`);
	}
	const { name } = texture;
	const modified = String(status.modified);
	const isCurrent = index[name] === modified;
	if (isCurrent && texture.getLoadedExtension() === (isPvrTexTool ? ".ktx" : ".ktx2")) {
		return null;
	}
	const options = { destinationFolder: paths.join(folder, paths.dirname(name)), force: !isCurrent };
	const copy = isPvrTexTool
		? await compressFileToKtxFormat(editor, source, { ...options, format: format! })
		: await compressFileToKtx2(editor, source, options);
	if (copy) {
		index[name] = modified;
	}
	return copy;
}

/** Waits for an image that is still loading. It may never come: textures go with their scene. */
async function isLoaded(texture: Texture): Promise<boolean> {
	while (texture.internalTexture && !texture.hasLoadedImage() && !texture.loadingError) {
		await new Promise((resolve) => setTimeout(resolve, 50));
	}
	return texture.hasLoadedImage();
}
