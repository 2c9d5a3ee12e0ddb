/**
 * How well a text matches a search: 0 is best, undefined is no match. Ignores case. "abm" finds "Add Box Mesh" by its initials;
 * other matches must be contiguous.
 */
export function rankMatch(text: string, query: string): number | undefined {
	const wanted = query.trim().toLowerCase();
	const found = text.toLowerCase();
	const index = found.indexOf(wanted);
	if (found === wanted) {
		return 0;
	}
	if (index === 0) {
		return 1;
	}
	if (index > 0) {
		return startsWord(text, index) || startsWord(text, found.indexOf(wanted, index + 1)) ? 2 : 3;
	}
	const words = wanted.split(/\s+/);
	if (words.length > 1) {
		return words.every((word) => found.includes(word)) ? 4 : undefined;
	}
	return initialsOf(text).startsWith(wanted) ? 5 : undefined;
}

/** After a space or another sign, or at a capital: "mesh" is the start of a word in "add-mesh" and "addMesh". */
function startsWord(text: string, index: number): boolean {
	return index > 0 && (/[^\p{L}\p{N}]/u.test(text[index - 1]!) || (/\p{Lu}/u.test(text[index]!) && /\p{Ll}/u.test(text[index - 1]!)));
}

function initialsOf(text: string): string {
	let initials = text.slice(0, 1);
	for (let index = 1; index < text.length; index++) {
		if (startsWord(text, index)) {
			initials += text[index];
		}
	}
	return initials.toLowerCase();
}

/** The matching elements, the best first. Equal ones keep their order. An empty search matches everything. */
export function filterByText<T>(elements: readonly T[], query: string, textOf: (element: T) => string): T[] {
	if (query.trim() === "") {
		return [...elements];
	}
	return elements
		.map((element) => ({ element, rank: rankMatch(textOf(element), query) }))
		.filter((entry): entry is { element: T; rank: number } => entry.rank !== undefined)
		.sort((a, b) => a.rank - b.rank)
		.map(({ element }) => element);
}
