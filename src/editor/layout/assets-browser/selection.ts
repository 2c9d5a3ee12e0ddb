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

/** Everything between the first and the last of the selected and clicked entries. */
function selectRange(selected: readonly string[], key: string, listed: readonly string[]): string[] {
	const ends = new Set([...selected, key]);
	const start = listed.findIndex((other) => ends.has(other));
	const end = listed.findLastIndex((other) => ends.has(other));
	return start < end ? listed.slice(start, end + 1) : [...selected];
}
