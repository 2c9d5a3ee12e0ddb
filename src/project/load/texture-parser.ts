/*
 * Puts a parser in front of the engine's default one that prefers a compressed copy of an image
 * and otherwise parses the record as it is. The replacement applies to the whole engine and is
 * installed once, so it keeps the editor of the first call. Whether a copy is used is decided anew
 * for each texture, from the settings, the engine and the files on disk at that moment.
 */
import { files, paths } from "desktop-shell/page";
import { type BaseTexture, DefaultTextureParser, type PlainRecord, type Scene, TextureParsing } from "korvale";
import type { EditorWindow } from "../../editor/editor-window.ts";
import { isTexture } from "../../tools/guards/texture.ts";
import { temporaryDirectoryName } from "../../tools/project.ts";
import { projectConfiguration } from "../../tools/project-configuration.ts";
import { getKtx2CompressedTextureFilename, getKtxCompressedTextureFilename, isCompressible } from "../ktx.ts";

let isRegistered = false;

/**
 * Makes the engine load compressed copies of images, if the project's settings say so. Textures keep the name of the original, so
 * the path of a copy is never saved.
 */
export function registerTextureParser(editor: EditorWindow): void {
	if (!isRegistered) {
		isRegistered = true;
		TextureParsing.parser = (record, scene, rootUrl) => parseTexture(editor, record, scene, rootUrl);
	}
}

function parseTexture(editor: EditorWindow, record: PlainRecord, scene: Scene, rootUrl: string): BaseTexture | null {
	const copy = findCompressedCopy(editor, record.name, scene);
	if (copy) {
		const texture = DefaultTextureParser({ ...record, name: copy }, scene, rootUrl);
		if (isTexture(texture)) {
			texture.name = record.name;
			texture.url = record.url;
			return texture;
		}
		// A result that the guard rejects is released before the original is parsed, so that it
		// isn't left behind beside it.
		texture?.dispose();
	}
	return DefaultTextureParser(record, scene, rootUrl);
}

/** Relative to the project folder, as names of textures are. */
function findCompressedCopy(editor: EditorWindow, name: string | undefined, scene: Scene): string | undefined {
	const { path, compressedTexturesEnabled } = projectConfiguration;
	const engine = scene.getEngine();
	if (!name || !path || !compressedTexturesEnabled || !isCompressible(name) || !engine.isWebGL) {
		return undefined;
	}
	const [format] = engine.getCaps().textureFormats;
	const isPvrTexTool = editor.state.compressedTextureSoftware === "PVRTexTool";
	// Only the names of PVRTexTool's files depend on the engine's first format; the KTX2 name is
	// made without one.
	if (isPvrTexTool && !format) {
		return undefined;
	}
	const file = isPvrTexTool ? getKtxCompressedTextureFilename(name, format!) : getKtx2CompressedTextureFilename(name);
	const copy = paths.join(temporaryDirectoryName, "textures", file);
	// The check needs the full path, below the folder of the project file.
	return files.existsSync(paths.join(paths.dirname(path), copy)) ? copy : undefined;
}
