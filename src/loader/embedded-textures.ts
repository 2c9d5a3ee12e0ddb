import { digests, files, paths } from "desktop-shell/page";
import type { Texture } from "korvale";
import { onTextureAddedObservable } from "../tools/observables.ts";
import { getAssetName, projectConfiguration } from "../tools/project-configuration.ts";
import { loadUpsideDown } from "../tools/texture/upside-down.ts";
import { wait } from "../tools/tools.ts";

const extensions = new Map([
	["image/png", "png"],
	["image/gif", "gif"],
	["image/jpeg", "jpg"],
	["image/bmp", "bmp"],
	["image/webp", "webp"],
	["image/avif", "avif"],
	["image/ktx2", "ktx2"],
]);

function toBytes(buffer: NonNullable<Texture["_buffer"]>): Uint8Array | null {
	if (typeof buffer === "string") {
		const text = atob(buffer.replace(/^data:[^,]*,/, ""));
		return Uint8Array.from(text, (character) => character.charCodeAt(0));
	}
	if (buffer instanceof Blob) {
		return null;
	}
	return ArrayBuffer.isView(buffer) ? new Uint8Array(buffer.buffer, buffer.byteOffset, buffer.byteLength) : new Uint8Array(buffer);
}

/** Makes a texture use an image file instead of its own bytes. */
export function cleanTexture(texture: Texture, absolutePath: string): void {
	const path = paths.normalize(absolutePath);
	texture._buffer = null;
	if (!texture.invertY) {
		loadUpsideDown(texture, path);
	}
	texture.name = texture.url = getAssetName(path);
	onTextureAddedObservable.notify(texture);
}

async function writeImage(bytes: Uint8Array, extension: string, folder: string): Promise<string> {
	// The model is shown first.
	await wait(0);
	const path = paths.join(folder, `editor-generated_${await digests.md5(bytes)}.${extension}`);
	if (!(await files.exists(path))) {
		await files.write(path, bytes);
	}
	return path;
}

const running = new Set<Promise<void>>();

/** Until then, a save would write these images into the files of all meshes that use them. */
export const waitForEmbeddedImages = (): Promise<unknown> => Promise.allSettled(running);

/**
 * An image that is embedded in a model becomes a file beside it, once, however many textures and models use it. Images in formats
 * that the editor has no files for stay in the scene's files, and so do those that can't be written.
 */
export function configureEmbeddedTexture(texture: Texture, modelPath: string): Promise<void> {
	const work = moveToFile(texture, modelPath).finally(() => running.delete(work));
	running.add(work);
	return work;
}

async function moveToFile(texture: Texture, modelPath: string): Promise<void> {
	if (!projectConfiguration.path) {
		return;
	}
	if (!texture.isFromBuffer() || !texture.mimeType) {
		onTextureAddedObservable.notify(texture);
		return;
	}
	const named = texture.url?.replace(/^data:/, "") ?? "";
	const extension = extensions.get(texture.mimeType);
	const isOnDisk = paths.isAbsolute(named) && (await files.stat(named).catch(() => null))?.isFile;
	const bytes = toBytes(texture._buffer!); // it comes from a buffer
	if (!isOnDisk && !(extension && bytes)) {
		return;
	}
	const path = isOnDisk ? named : await writeImage(bytes!, extension!, paths.dirname(modelPath));
	if (!texture.isDisposed && texture.isFromBuffer()) {
		cleanTexture(texture, path);
	}
}
