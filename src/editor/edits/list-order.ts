import { isDisposed } from "../../tools/disposed.ts";

/** Where some elements stand in lists, to bring them back there after they have left or moved. */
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

	/** Missing elements join again, those that `belongs` refuses stay out. What came since stands around them. */
	restore(belongs: (element: unknown, list: unknown[]) => boolean): void {
		for (const [list, indices] of this._indices) {
			removeFrom(list, indices.keys());
			// From the lowest index to the highest, so that each counts those before it.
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
		// The engine finds an element in a long list faster than any loop could.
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

/** Takes elements out of a list. The result puts them back where they stood. */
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
