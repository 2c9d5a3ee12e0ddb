import { isDisposed } from "../../tools/disposed.ts";

/** Remembers the positions of elements in arrays, to restore them after the elements were removed or moved. */
export class ListOrder {
	private readonly _indices = new Map<unknown[], Map<unknown, number>>();

	constructor(lists: Iterable<unknown[]>, elements: ReadonlySet<unknown>) {
		for (const list of lists) {
			this._indices.set(list, findIndices(list, elements));
		}
	}

	has(list: unknown[], element: unknown): boolean {
		return this._indices.get(list)?.has(element) ?? false;
	}

	/** Inserts missing elements again, except for those that `belongs` rejects. Elements that were added since stay around them. */
	restore(belongs: (element: unknown, list: unknown[]) => boolean): void {
		for (const [list, indices] of this._indices) {
			removeFrom(list, indices.keys());
			// From the lowest index up, so that each one counts those before it.
			for (const [element, index] of indices) {
				if (belongs(element, list)) {
					list.splice(index, 0, element);
				}
			}
		}
	}
}

/** In the order of the list. */
function findIndices(list: unknown[], elements: ReadonlySet<unknown>): Map<unknown, number> {
	if (elements.size < 20) {
		// `indexOf` is faster on long arrays than any loop.
		const indices = [...elements].map((element) => [element, list.indexOf(element)] as const).filter(([, index]) => index >= 0);
		return new Map(indices.sort(([, a], [, b]) => a - b));
	}
	const indices = new Map<unknown, number>();
	for (const [index, element] of list.entries()) {
		if (elements.has(element) && !indices.has(element)) {
			indices.set(element, index);
		}
	}
	return indices;
}

/** Removes elements from an array. The result puts them back where they were. */
export function takeOutOf<T>(list: T[], elements: ReadonlySet<unknown>): () => void {
	const order = new ListOrder([list], elements);
	removeFrom(list, elements);
	return () => order.restore((element) => !isDisposed(element as object)); // lists of the scene hold objects
}

export function removeFrom(list: unknown[], elements: Iterable<unknown>): void {
	for (const element of elements) {
		const index = list.indexOf(element);
		if (index >= 0) {
			list.splice(index, 1);
		}
	}
}
