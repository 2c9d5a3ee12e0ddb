// The work behind the engine's three texture operations: share a picture, or load and decode it in the background.
// A failure never throws: it becomes a state of the picture, and so of all textures that show it.

import type { Engine } from "../engine/index.ts";
import { textureLoading } from "../engine/textureLoading.ts";
import { fromBase64 } from "../misc/base64.ts";
import { WarnOnce } from "../misc/warnOnce.ts";
import { GetAddressPath, LoadFile } from "../misc/webRequest.ts";
import { type DecodedPicture, decodePicture } from "./decoding/decodePicture.ts";
import { decodePanorama } from "./decoding/panorama.ts";
import type { InternalTexture } from "./internalTexture.ts";
import type { TextureLoadOptions } from "./options.ts";
import { forgetAddress, forgetEngine, newPicture, sharePicture } from "./pictures.ts";

/**
 * Both decoders fit this shape, so `fillPicture` runs the same steps for flat pictures and
 * panoramas.
 */
type Decode = (bytes: Uint8Array<ArrayBuffer>, extension: string, options: TextureLoadOptions) => Promise<DecodedPicture>;

async function readBuffer(buffer: NonNullable<TextureLoadOptions["buffer"]>): Promise<Uint8Array<ArrayBuffer>> {
	if (typeof buffer === "string") {
		return fromBase64(buffer);
	}
	if (buffer instanceof Blob) {
		return new Uint8Array(await buffer.arrayBuffer());
	}
	// A view may cover only part of its buffer, so its offset and length go along: a view of 10
	// bytes at offset 4 gives bytes 4 to 13, without a copy.
	return ArrayBuffer.isView(buffer)
		? new Uint8Array(buffer.buffer as ArrayBuffer, buffer.byteOffset, buffer.byteLength) // pictures come in no shared memory
		: new Uint8Array(buffer);
}

const extensionsOfMimeTypes: Record<string, string> = {
	"image/png": ".png",
	"image/jpeg": ".jpg",
	"image/webp": ".webp",
	"image/gif": ".gif",
	"image/bmp": ".bmp",
	"image/tga": ".tga",
	"image/x-tga": ".tga",
	"image/ktx2": ".ktx2",
	"image/x-exr": ".exr",
};

/** In lower case, with its dot; empty when neither the address nor the MIME type tells. */
function readExtension(url: string | null, options: TextureLoadOptions): string {
	if (options.extension) {
		return options.extension.toLowerCase();
	}
	// For "data:image/png;base64,..." the pattern captures "image/png", which the table turns into
	// ".png". An explicit MIME type goes first.
	const mimeType = options.mimeType ?? /^data:([^;,]+)/.exec(url ?? "")?.[1];
	if (mimeType && Object.hasOwn(extensionsOfMimeTypes, mimeType)) {
		return extensionsOfMimeTypes[mimeType]!;
	}
	if (!url || url.startsWith("data:")) {
		return "";
	}
	return /\.[a-z0-9]+$/i.exec(GetAddressPath(url))?.[0].toLowerCase() ?? "";
}

/**
 * Callers drop the promise, so every error has to end in the `catch` below and become
 * `picture.error`.
 */
async function fillPicture(engine: Engine, picture: InternalTexture, options: TextureLoadOptions, decode: Decode): Promise<void> {
	const { url } = picture;
	try {
		const noteTag = (tag: string | null) => {
			picture.tag = tag;
		};
		const bytes = options.buffer ? await readBuffer(options.buffer) : new Uint8Array(await LoadFile(url!, undefined, noteTag)); // one of both is there
		// During the wait, the engine may have been disposed or the last texture may have left.
		// Decoding would then be wasted.
		if (engine.isDisposed || picture.references <= 0) {
			return;
		}
		const extension = readExtension(url, options);
		const { data, isFlipped, width, height } = await decode(bytes, extension, options);
		if (data?.kind === "ktx2") {
			await engine.renderer?.unpack?.(data.bytes);
		}
		// Checked again, because decoding and unpacking also wait. `releasePicture` ran while
		// `data` was still null and couldn't close this bitmap, so it is closed here.
		if (engine.isDisposed || picture.references <= 0) {
			if (data?.kind === "image") {
				data.bitmap.close();
			}
			return;
		}
		// No `await` stands between these assignments, so nobody can see `isReady` without the
		// data and size that belong to it.
		Object.assign(picture, { data, isFlipped, width, height, baseWidth: width, baseHeight: height });
		picture.loadedExtension = extension;
		picture.isReady = true;
		picture.version++;
	} catch (error) {
		// The final full stop is removed because the message adds its own: "Bad header." becomes
		// `Can't show "a.png": Bad header.` The address is cut to 200 characters, since a data URL
		// can be very long.
		const reason = (error instanceof Error ? error.message : String(error)).replace(/\.$/, "");
		picture.error = reason.startsWith("Can't load") ? reason : `Can't show "${url?.slice(0, 200) ?? "a picture"}": ${reason}.`;
		if (engine.isInitialized && picture.references > 0) {
			WarnOnce(picture.error);
		}
	}
	// Reached after success and failure alike, so observers have to look at `error`. Clearing the
	// list afterwards means that each is told once.
	picture.onLoadedObservable.notify(picture);
	picture.onLoadedObservable.clear();
}

function load(engine: Engine, url: string | null, variant: string, options: TextureLoadOptions, decode: Decode): InternalTexture {
	// Bytes handed over directly may differ from what the address holds, so such a picture stays
	// off the shared shelf.
	if (options.buffer || !url) {
		const picture = newPicture(url);
		void fillPicture(engine, picture, options, decode);
		return picture;
	}
	return sharePicture(engine, url, variant, (picture) => void fillPicture(engine, picture, options, decode));
}

function loadSurroundings(engine: Engine, url: string, options: TextureLoadOptions): InternalTexture {
	const size = options.size ?? 512;
	// The size is part of the key: faces of 256 and 512 pixels from one address are two pictures.
	const picture = load(engine, url, `surroundings ${size}`, options, (bytes, extension) => decodePanorama(bytes, extension, size));
	picture.isCube = true;
	return picture;
}

textureLoading.createTexture = (engine, url, options) => {
	// Flipping happens while decoding, so each orientation needs its own shared picture. Without
	// `invertY`, it is "flipped".
	const variant = (options.invertY ?? true) ? "flipped" : "upright";
	return load(engine, url, variant, options, decodePicture);
};
textureLoading.createCubeTexture = loadSurroundings;
textureLoading.createRawCubeTextureFromUrl = loadSurroundings;
textureLoading.removeFromCache = forgetAddress;
textureLoading.forgetEngine = forgetEngine;
