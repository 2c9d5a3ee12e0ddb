// Implements the engine's three texture functions: shares a loaded texture, or loads and decodes it in the background. Failures
// don't throw, but are stored in the internal texture, and so affect all textures that share it.

import type { Engine } from "../engine/index.ts";
import { textureLoading } from "../engine/textureLoading.ts";
import { fromBase64 } from "../misc/base64.ts";
import { GetReason, isBlob } from "../misc/otherPages.ts";
import { WarnOnce } from "../misc/warnOnce.ts";
import { GetUrlPath, LoadFile } from "../misc/webRequest.ts";
import { type DecodedImage, decodeImage } from "./decoding/decodeImage.ts";
import { decodePanorama } from "./decoding/panorama.ts";
import type { InternalTexture } from "./internalTexture.ts";
import type { TextureLoadOptions } from "./options.ts";
import { createInternalTexture, forgetEngine, forgetUrl, shareInternalTexture } from "./textureCache.ts";

/**
 * `decodeImage` fits directly. `decodePanorama` needs the face size as well, so `loadEnvironment`
 * wraps it in a function that supplies it.
 */
type Decode = (bytes: Uint8Array<ArrayBuffer>, extension: string, options: TextureLoadOptions) => Promise<DecodedImage>;

async function readBuffer(buffer: NonNullable<TextureLoadOptions["buffer"]>): Promise<Uint8Array<ArrayBuffer>> {
	if (typeof buffer === "string") {
		return fromBase64(buffer);
	}
	if (isBlob(buffer)) {
		return new Uint8Array(await buffer.arrayBuffer());
	}
	// Keeps the view's offset and length, because its buffer may hold other data before and after
	// the image. The bytes aren't copied.
	return ArrayBuffer.isView(buffer)
		? new Uint8Array(buffer.buffer as ArrayBuffer, buffer.byteOffset, buffer.byteLength) // images come in no shared memory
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

/** In lower case, including the dot; empty when neither the URL nor the MIME type tells it. */
function readExtension(url: string | null, options: TextureLoadOptions): string {
	// The caller's extension wins, then the MIME type, and last the URL's path. An unknown MIME
	// type falls through to the path.
	if (options.extension) {
		return options.extension.toLowerCase();
	}
	const mimeType = options.mimeType ?? /^data:([^;,]+)/.exec(url ?? "")?.[1];
	// `hasOwn` prevents a match with inherited property names such as "constructor".
	if (mimeType && Object.hasOwn(extensionsOfMimeTypes, mimeType)) {
		return extensionsOfMimeTypes[mimeType]!;
	}
	if (!url || url.startsWith("data:")) {
		return "";
	}
	return /\.[a-z0-9]+$/i.exec(GetUrlPath(url))?.[0].toLowerCase() ?? "";
}

/**
 * Fills the object that `load` has already returned, so textures can hold it while it is still
 * empty. Nobody awaits this function: results and failures are told only through the object's
 * fields and `onLoadedObservable`.
 */
async function fillTexture(engine: Engine, internalTexture: InternalTexture, options: TextureLoadOptions, decode: Decode): Promise<void> {
	const { url } = internalTexture;
	try {
		const noteTag = (tag: string | null) => {
			internalTexture.tag = tag;
		};
		// The signal lets `releaseInternalTexture` and `forgetEngine` stop the request when the
		// image is no longer needed.
		const load = async () => new Uint8Array(await LoadFile(url!, undefined, noteTag, internalTexture.loading.signal)); // without a buffer, there is a URL
		const bytes = options.buffer ? await readBuffer(options.buffer) : await load();
		// Reading a buffer doesn't listen to the signal, so the references are checked as well.
		if (engine.isDisposed || internalTexture.references <= 0) {
			return;
		}
		const extension = readExtension(url, options);
		const { data, isFlipped, width, height } = await decode(bytes, extension, options);
		// The data stays a whole file here. Unpacking is awaited before `isReady` is set, and a
		// failure in it counts as a loading error. Without a renderer or its `unpack`, this step
		// is skipped.
		if (data?.kind === "ktx2") {
			await engine.renderer?.unpack?.(data.bytes);
		}
		// The last reference may have gone during decoding. Its release found no data to close, so
		// the new bitmap must be closed here, or it would hold its memory until garbage
		// collection.
		if (engine.isDisposed || internalTexture.references <= 0) {
			if (data?.kind === "image") {
				data.bitmap.close();
			}
			return;
		}
		Object.assign(internalTexture, { data, isFlipped, width, height, baseWidth: width, baseHeight: height });
		internalTexture.loadedExtension = extension;
		internalTexture.isReady = true;
		internalTexture.version++;
	} catch (error) {
		// An abort comes from releasing the texture or forgetting the engine. It isn't a failure:
		// no error is stored, no warning given and no observer called.
		if (internalTexture.loading.signal.aborted) {
			return;
		}
		const reason = GetReason(error).replace(/\.$/, "");
		internalTexture.error = reason.startsWith("Can't load") ? reason : `Can't show "${url?.slice(0, 200) ?? "an image"}": ${reason}.`;
		// The error is stored in any case; only the warning depends on somebody still using the
		// texture.
		if (engine.isInitialized && internalTexture.references > 0) {
			WarnOnce(internalTexture.error);
		}
	}
	internalTexture.onLoadedObservable.notify(internalTexture);
	internalTexture.onLoadedObservable.clear();
}

function load(engine: Engine, url: string | null, variant: string, options: TextureLoadOptions, decode: Decode): InternalTexture {
	// A buffer normally gets an internal texture of its own. With `isShared` and a URL it goes
	// through the cache, where an entry without an error wins: the buffer is then not even read.
	if ((options.buffer && !options.isShared) || !url) {
		const internalTexture = createInternalTexture(url);
		void fillTexture(engine, internalTexture, options, decode);
		return internalTexture;
	}
	return shareInternalTexture(engine, url, variant, (internalTexture) => void fillTexture(engine, internalTexture, options, decode));
}

function loadEnvironment(engine: Engine, url: string, options: TextureLoadOptions): InternalTexture {
	const size = options.size ?? 512;
	// With the default size, the cache key is "environment 512" followed by the URL, so other
	// sizes, and flat images of the same URL, stay separate.
	const internalTexture = load(engine, url, `environment ${size}`, options, (bytes, extension) => decodePanorama(bytes, extension, size));
	internalTexture.isCube = true;
	return internalTexture;
}

textureLoading.createTexture = (engine, url, options) => {
	// An image is flipped during decoding and never later, so both orientations of one URL are
	// cached side by side.
	const variant = (options.invertY ?? true) ? "flipped" : "upright";
	return load(engine, url, variant, options, decodeImage);
};
// These assignments run on import, so this module must be imported before an engine loads its
// first texture.
textureLoading.createCubeTexture = loadEnvironment;
textureLoading.createRawCubeTextureFromUrl = loadEnvironment;
textureLoading.removeFromCache = forgetUrl;
textureLoading.forgetEngine = forgetEngine;
