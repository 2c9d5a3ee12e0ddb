interface Keys {
	/** Ctrl or the command key: adds to the selection, or takes away. */
	toggle: boolean;
	/** Shift: selects everything up to the one that was selected last. */
	range: boolean;
}

/** The selection after a click, in the order of selection. Ranges ignore the search. */
export function selectByClick<T>(listed: readonly T[], selected: readonly T[], clicked: T, { toggle, range }: Keys): T[] {
	if (toggle) {
		return selected.includes(clicked) ? selected.filter((item) => item !== clicked) : [...selected, clicked];
	}
	const last = selected.at(-1);
	if (!range || last === undefined) {
		return [clicked];
	}
	const [from, to] = [Math.max(0, listed.indexOf(last)), listed.indexOf(clicked)].sort((a, b) => a - b);
	return [...new Set([...selected, ...listed.slice(from, to! + 1)])];
}
