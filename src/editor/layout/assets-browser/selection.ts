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

/** All from the first to the last of those that are selected or clicked. A single one spans nothing. */
function selectRange(selected: readonly string[], key: string, listed: readonly string[]): string[] {
	const ends = new Set([...selected, key]);
	const start = listed.findIndex((other) => ends.has(other));
	const end = listed.findLastIndex((other) => ends.has(other));
	return start < end ? listed.slice(start, end + 1) : [...selected];
}
