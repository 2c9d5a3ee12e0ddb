/** Remembers the order of a list, so that objects taken out and put back stand where they stood. */
export function rememberOrder<T>(list: T[]): () => void {
	const places = new Map(list.map((item, index) => [item, index]));
	return () => {
		// What came later than the remembered order keeps its own order behind it.
		const sorted = list.map((item, index) => ({ item, place: places.get(item) ?? places.size + index })).sort((a, b) => a.place - b.place);
		for (let index = 0; index < sorted.length; index++) {
			list[index] = sorted[index]!.item;
		}
	};
}
