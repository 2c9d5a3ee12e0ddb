// Pictures are shared: all textures of one address on one engine show the same one, whatever scene they are in. Each
// texture counts as one reference, and the last to leave takes the picture along.

import type { Engine } from "../engine/index.ts";
import { Observable } from "../misc/observable.ts";
import type { InternalTexture } from "./internalTexture.ts";

interface Place {
	shelf: Map<string, InternalTexture>;
	key: string;
}

const shelves = new WeakMap<Engine, Map<string, InternalTexture>>();
const places = new WeakMap<InternalTexture, Place>();

export function newPicture(url: string | null): InternalTexture {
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

/** The picture known under this address and variant, with one more reference; else a new one that `load` has to fill. */
export function sharePicture(engine: Engine, url: string, variant: string, load: (picture: InternalTexture) => void): InternalTexture {
	const shelf = shelves.get(engine) ?? new Map<string, InternalTexture>();
	shelves.set(engine, shelf);
	const key = `${variant} ${url}`;
	const known = shelf.get(key);
	// A failed load is tried again: the file may be there by now.
	if (known && known.error === null) {
		return retainPicture(known);
	}
	const picture = newPicture(url);
	shelf.set(key, picture);
	places.set(picture, { shelf, key });
	load(picture);
	return picture;
}

export function retainPicture(picture: InternalTexture): InternalTexture {
	picture.references++;
	return picture;
}

export function releasePicture(picture: InternalTexture): void {
	picture.references--;
	if (picture.references > 0) {
		return;
	}
	const place = places.get(picture);
	if (place?.shelf.get(place.key) === picture) {
		place.shelf.delete(place.key);
	}
	if (picture.data?.kind === "image") {
		picture.data.bitmap.close();
	}
	picture.data = null;
	picture.version++;
}

/** The next texture of this address loads it again; those that show it keep what they have. */
export function forgetAddress(engine: Engine, url: string): void {
	const shelf = shelves.get(engine);
	for (const [key, picture] of shelf ?? []) {
		if (picture.url === url) {
			shelf?.delete(key);
		}
	}
}

export function forgetEngine(engine: Engine): void {
	for (const picture of shelves.get(engine)?.values() ?? []) {
		if (picture.data?.kind === "image") {
			picture.data.bitmap.close();
		}
		picture.data = null;
	}
	shelves.delete(engine);
}
