import type { PlainRecord } from "korvale";

// An object can refer to others that could not be loaded: a damaged file, or a kind that this version doesn't know.
// The references are remembered here and written back, so that everything finds together again once the file is repaired.

type Restore = (record: PlainRecord) => void;

const restores = new WeakMap<object, Restore[]>();

/** What the restores put back, for those who look for paths of files in all that a scene holds. */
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

/** An object that was read has turned into another one, which goes on holding what belongs to it. */
export function passOnMissingReferences(from: object, to: object): void {
	restores.set(to, restores.get(from) ?? []);
	heldBack.set(to, heldBack.get(from) ?? []);
}

const incomplete = new WeakSet<object>();

/** Whether a list of the object has elements that wait for what is missing. It is not empty then, whatever it looks like. */
export const hasMissingElements = (object: object): boolean => incomplete.has(object);

/** Compares a list of a file with what became of it, and remembers the elements that found nothing, with their indices. */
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
