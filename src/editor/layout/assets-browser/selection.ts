interface Keys {
	ctrlKey: boolean;
	metaKey: boolean;
	shiftKey: boolean;
}

/** What is selected after a click on `key`, one of those that the grid lists in this order. */
export function selectByClick(selected: readonly string[], key: string, keys: Keys, getListed: () => readonly string[]): string[] {
	if (keys.shiftKey) {
		return selectRange(selected, key, getListed());
	}
	if (!keys.ctrlKey && !keys.metaKey) {
		return [key];
	}
	return selected.includes(key) ? selected.filter((other) => other !== key) : [...selected, key];
}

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

/** Everything between the first and the last of the selected and clicked entries. */
function selectRange(selected: readonly string[], key: string, listed: readonly string[]): string[] {
	const ends = new Set([...selected, key]);
	const start = listed.findIndex((other) => ends.has(other));
	const end = listed.findLastIndex((other) => ends.has(other));
	return start < end ? listed.slice(start, end + 1) : [...selected];
}
