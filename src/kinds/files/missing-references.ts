import type { PlainRecord } from "korvale";

// An object can refer to others that could not be loaded, because a file is damaged or a kind is unknown to this version. Such
// references are remembered here and written back, so that they work again once the file is repaired.

type Restore = (record: PlainRecord) => void;

const restores = new WeakMap<object, Restore[]>();

/** What `restore` writes back, for code that looks for paths of files in the whole scene. */
const heldBack = new WeakMap<object, object[]>();

export const getHeldBack = (object: object): readonly object[] => heldBack.get(object) ?? [];

/** `restore` puts the reference back into the object's record at every save. `held`: what it takes that from. */
export function rememberMissingReference(object: object, restore: Restore, held?: object): void {
	restores.set(object, [...(restores.get(object) ?? []), restore]);
	if (held) {
		heldBack.set(object, [...getHeldBack(object), held]);
	}
}

export function restoreMissingReferences(object: object, record: PlainRecord): void {
	for (const restore of restores.get(object) ?? []) {
		restore(record);
	}
}

/** Hands the references of an object on to the one that has replaced it. */
export function passOnMissingReferences(from: object, to: object): void {
	restores.set(to, restores.get(from) ?? []);
	heldBack.set(to, heldBack.get(from) ?? []);
}

const incomplete = new WeakSet<object>();

/** Whether a list of the object has elements that could not be loaded. Then it isn't really empty, even if it looks so. */
export const hasMissingElements = (object: object): boolean => incomplete.has(object);

/** Compares a list of a file with the objects that were found for it, and remembers the missing elements with their indices. */
export function rememberMissingElements<T>(
	object: object,
	stored: readonly T[] | null | undefined,
	isFound: (element: T) => boolean,
	getList: (record: PlainRecord) => T[] | null | undefined,
): void {
	const missing = (stored ?? []).flatMap((element, index) => (isFound(element) ? [] : [{ element, index }]));
	if (missing.length > 0) {
		incomplete.add(object);
		rememberMissingReference(object, (record) => {
			const list = getList(record);
			for (const { element, index } of missing) {
				list?.splice(index, 0, element);
			}
		});
	}
}
