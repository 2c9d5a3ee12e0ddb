import type { PlainRecord } from "korvale";

// An object can refer to others that could not be loaded, because a file is damaged or a kind is unknown to this version. Such
// references are remembered here and written back, so that they work again once the file is repaired.

type Restore = (record: PlainRecord) => void;

const missing = new WeakMap<object, { restore: Restore; held: object }[]>();

/**
 * `restore` puts the reference back into the object's record at every save. `held`: what it takes that from, for code that looks for
 * paths of files in the whole scene.
 */
export function rememberMissingReference(object: object, restore: Restore, held: object = []): void {
	missing.set(object, [...(missing.get(object) ?? []), { restore, held }]);
}

export const getHeldBack = (object: object): readonly object[] => (missing.get(object) ?? []).map(({ held }) => held);

export function restoreMissingReferences(object: object, record: PlainRecord): void {
	for (const { restore } of missing.get(object) ?? []) {
		restore(record);
	}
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
	const elements = (stored ?? []).flatMap((element, index) => (isFound(element) ? [] : [{ element, index }]));
	if (elements.length > 0) {
		incomplete.add(object);
		rememberMissingReference(object, (record) => {
			const list = getList(record);
			for (const { element, index } of elements) {
				list?.splice(index, 0, element);
			}
		});
	}
}
