// The reference-counted texture cache. All textures with the same URL on one engine share one internal texture, even in different
// scenes. It is freed with the last of them.

import type { Engine } from "../engine/index.ts";
import { Observable } from "../misc/observable.ts";
import type { InternalTexture } from "./internalTexture.ts";

interface CacheEntry {
	textures: Map<string, InternalTexture>;
	key: string;
}

const caches = new WeakMap<Engine, Map<string, InternalTexture>>();
const entries = new WeakMap<InternalTexture, CacheEntry>();

export function createInternalTexture(url: string | null): InternalTexture {
	return {
		url,
		isReady: false,
		error: null,
		width: 0,
		height: 0,
		baseWidth: 0,
		baseHeight: 0,
		references: 1,
		isCube: false,
		isFlipped: false,
		data: null,
		version: 0,
		loadedExtension: "",
		tag: null,
		onLoadedObservable: new Observable(),
		loading: new AbortController(),
	};
}

/** Returns the texture for this URL and variant, with one more reference. If there is none, creates one that `load` has to fill. */
export function shareInternalTexture(
	engine: Engine,
	url: string,
	variant: string,
	load: (internalTexture: InternalTexture) => void,
): InternalTexture {
	const textures = caches.get(engine) ?? new Map<string, InternalTexture>();
	caches.set(engine, textures);
	const key = `${variant} ${url}`;
	const known = textures.get(key);
	// Loads again after a failure, because the file may exist by now.
	if (known && known.error === null) {
		return retainInternalTexture(known);
	}
	const internalTexture = createInternalTexture(url);
	textures.set(key, internalTexture);
	entries.set(internalTexture, { textures, key });
	load(internalTexture);
	return internalTexture;
}

export function retainInternalTexture(internalTexture: InternalTexture): InternalTexture {
	internalTexture.references++;
	return internalTexture;
}

export function releaseInternalTexture(internalTexture: InternalTexture): void {
	internalTexture.references--;
	if (internalTexture.references > 0) {
		return;
	}
	internalTexture.loading.abort();
	const entry = entries.get(internalTexture);
	if (entry?.textures.get(entry.key) === internalTexture) {
		entry.textures.delete(entry.key);
	}
	if (internalTexture.data?.kind === "image") {
		internalTexture.data.bitmap.close();
	}
	internalTexture.data = null;
	internalTexture.version++;
}

/** The next texture with this URL loads the file again. Existing textures keep their image. */
export function forgetUrl(engine: Engine, url: string): void {
	const textures = caches.get(engine);
	for (const [key, internalTexture] of textures ?? []) {
		if (internalTexture.url === url) {
			textures?.delete(key);
		}
	}
}

export function forgetEngine(engine: Engine): void {
	for (const internalTexture of caches.get(engine)?.values() ?? []) {
		internalTexture.loading.abort();
		if (internalTexture.data?.kind === "image") {
			internalTexture.data.bitmap.close();
		}
		internalTexture.data = null;
	}
	caches.delete(engine);
}
