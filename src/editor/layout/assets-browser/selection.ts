/**
 * What an arrow key selects in a grid: the next entry or, with Shift, all from the one that was selected first to the next one.
 * Null if there is none.
 */
export function selectByKey(
	selected: readonly string[],
	{ key, shiftKey }: Pick<KeyboardEvent, "key" | "shiftKey">,
	listed: readonly string[],
	columns: number,
): string[] | null {
	const place = listed.indexOf(selected.at(-1)!);
	const last = listed.length - 1;
	const isRowBelow = Math.floor(place / columns) < Math.floor(last / columns);
	const below = isRowBelow ? Math.min(place + columns, last) : place;
	const next = { ArrowLeft: place - 1, ArrowRight: place + 1, ArrowUp: place - columns, ArrowDown: below, Home: 0, End: last }[key];
	const target = place < 0 && next !== undefined ? 0 : next;
	if (target === undefined || target === place || !listed[target]) {
		return null;
	}
	if (!shiftKey || place < 0) {
		return [listed[target]];
	}
	const start = listed.indexOf(selected[0]!);
	return start < target ? listed.slice(start, target + 1) : listed.slice(target, start + 1).reverse();
}
