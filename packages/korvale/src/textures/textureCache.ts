// The reference-counted texture cache. All textures of one URL on one engine share one internal texture, whatever scene they
// are in. Each of them counts as one reference; the last to be released frees it.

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
	};
}

/** The texture known under this URL and variant, with one more reference; else a new one that `load` has to fill. */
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
	// A failed load is repeated: the file may be there by now.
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

/** The next texture of this URL loads it again; those that show it keep what they have. */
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
		if (internalTexture.data?.kind === "image") {
			internalTexture.data.bitmap.close();
		}
		internalTexture.data = null;
	}
	caches.delete(engine);
}
