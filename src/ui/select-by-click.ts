import type { SelectionKeys } from "../tools/os.ts";

/** What is selected after a click on `entry`, one of those that a list or grid shows in this order. */
export function selectByClick<Entry>(
	selected: readonly Entry[],
	entry: Entry,
	keys: SelectionKeys,
	getListed: () => readonly Entry[],
): Entry[] {
	if (keys.shiftKey) {
		return selectRange(selected, entry, getListed());
	}
	if (!keys.ctrlKey && !keys.metaKey) {
		return [entry];
	}
	return selected.includes(entry) ? selected.filter((other) => other !== entry) : [...selected, entry];
}

/** Everything between the first and the last of the selected and clicked entries. */
function selectRange<Entry>(selected: readonly Entry[], entry: Entry, listed: readonly Entry[]): Entry[] {
	const ends = new Set([...selected, entry]);
	const start = listed.findIndex((other) => ends.has(other));
	const end = listed.findLastIndex((other) => ends.has(other));
	return start < end ? listed.slice(start, end + 1) : [...selected];
}
