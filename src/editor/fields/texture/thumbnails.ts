import { files, images } from "desktop-shell/page";
import type { BaseTexture } from "korvale";
import { useEffect, useReducer } from "react";
import { isTexture } from "../../../tools/guards/texture.ts";
import { createLimiter } from "../../../tools/limiter.ts";
import { getAssetPath } from "../../../tools/project-configuration.ts";
import { useRedraw } from "../../../ui/use-redraw.ts";

// Thumbnails of textures and image files. Panels are rebuilt after every undo, and cells of the assets browser whenever they come
// into view: known thumbnails are shown at once, and only checked afterwards.

export interface Thumbnail {
	/** For an image element; null while the file is missing, or can't be shown. */
	url: string | null;
	isMissing: boolean;
	/** Used to check whether the file has changed. */
	stamp: string;
}

const size = 256;
/** About 20 KB each. */
const maxCount = 300;
/** The main process needs the same few threads to read files. */
const limit = createLimiter(2);
const thumbnails = new Map<string, Thumbnail>();

function keep(key: string, thumbnail: Thumbnail): Thumbnail {
	const former = thumbnails.get(key);
	thumbnails.delete(key);
	thumbnails.set(key, thumbnail);
	const [oldest] = thumbnails.keys();
	const lost = [former, thumbnails.size > maxCount ? thumbnails.get(oldest!) : undefined];
	if (thumbnails.size > maxCount) {
		thumbnails.delete(oldest!);
	}
	for (const { url } of lost.filter((entry) => entry !== undefined)) {
		if (url && url !== thumbnail.url) {
			// Later than the image that replaces it.
			setTimeout(() => URL.revokeObjectURL(url), 1000);
		}
	}
	return thumbnail;
}

/** Some formats can only be read by the browser. */
async function shrinkHere(source: string | Uint8Array<ArrayBuffer>): Promise<Blob> {
	const bytes = typeof source === "string" ? await files.read(source) : source;
	const image = await createImageBitmap(new Blob([bytes as Uint8Array<ArrayBuffer>]));
	const scale = size / Math.max(image.width, image.height);
	const canvas = new OffscreenCanvas(Math.ceil(image.width * scale), Math.ceil(image.height * scale));
	canvas.getContext("2d")!.drawImage(image, 0, 0, canvas.width, canvas.height);
	image.close();
	return canvas.convertToBlob();
}

async function shrink(source: string | Uint8Array<ArrayBuffer>): Promise<Blob> {
	try {
		return new Blob([(await images.resize(source, size, size, "webp", "inside")) as Uint8Array<ArrayBuffer>], { type: "image/webp" });
	} catch {
		return shrinkHere(source);
	}
}

async function make(key: string, stamp: string, source: string | Uint8Array<ArrayBuffer>): Promise<Thumbnail> {
	try {
		return keep(key, { url: URL.createObjectURL(await shrink(source)), isMissing: false, stamp });
	} catch {
		return keep(key, { url: null, isMissing: false, stamp });
	}
}

/** Null when nobody needs it any more. */
async function lookAtFile(path: string, isWanted: () => boolean): Promise<Thumbnail | null> {
	const info = await files.stat(path);
	const stamp = info ? `${info.size} ${info.modified}` : "";
	const findKnown = () => {
		const known = thumbnails.get(path);
		return known?.stamp === stamp ? known : null;
	};
	if (!info) {
		return findKnown() ?? keep(path, { url: null, isMissing: true, stamp });
	}
	return findKnown() ?? limit(async () => findKnown() ?? (isWanted() ? make(path, stamp, path) : null));
}

interface Source {
	key: string;
	look(isWanted: () => boolean): Promise<unknown>;
}

const findFile = (path: string): Source => ({ key: path, look: (isWanted) => lookAtFile(path, isWanted) });

const readDataUrl = async (url: string) => new Uint8Array(await (await fetch(url)).arrayBuffer());

/** How to read the image of a texture; null for textures without one. */
function findSource(texture: BaseTexture): Source | null {
	const { url } = texture;
	const buffer = isTexture(texture) ? texture._buffer : null;
	if (buffer || url?.startsWith("data:")) {
		const key = `embedded ${texture.uniqueId}`;
		const read = async () => {
			if (!buffer) {
				return readDataUrl(url!); // one of both is there
			}
			if (typeof buffer === "string") {
				return readDataUrl(buffer.startsWith("data:") ? buffer : `data:;base64,${buffer}`);
			}
			return new Uint8Array(await new Response(buffer as BodyInit).arrayBuffer());
		};
		return { key, look: async () => thumbnails.get(key) ?? make(key, "", await read()) };
	}
	const path = url && getAssetPath(url);
	return path ? findFile(path) : null;
}

/** The thumbnail of a texture, null while it is made, and a function that looks at its file again. */
export const useThumbnail = (texture: BaseTexture | null): [Thumbnail | null, () => void] => useSource(texture && findSource(texture));

/** The same for an image file. */
export const useFileThumbnail = (path: string): Thumbnail | null => useSource(findFile(path))[0];

function useSource(source: Source | null): [Thumbnail | null, () => void] {
	const redraw = useRedraw();
	const [look, lookAgain] = useReducer((count: number) => count + 1, 0);
	const key = source?.key;
	// biome-ignore lint/correctness/useExhaustiveDependencies: the key stands for the source, and `look` for a wish
	useEffect(() => {
		let isShown = true;
		source
			?.look(() => isShown)
			.then(
				() => isShown && redraw(),
				() => {}, // the window is closing
			);
		return () => {
			isShown = false;
		};
	}, [key, look]);
	return [(key && thumbnails.get(key)) || null, lookAgain];
}
