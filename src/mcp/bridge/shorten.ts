/**
 * Characters. Agents refuse an answer of more than some 25,000 tokens. They would never see the tree of a large scene, and would
 * make again what a long batch has made.
 */
const maxTextLength = 40_000;

/** What tools tell of an object beside its id and name. Whoever has just made many of them knows it. */
const retold = ["className", "isEnabled", "parentId", "position", "rotation", "scaling", "direction", "isVisible", "materialId"];

/** Those of `get_node` were asked for. */
const isSummary = (value: unknown): value is object =>
	typeof value === "object" && value !== null && "parentId" in value && !("metadata" in value);

const hasFailed = (entry: unknown) => (entry as { ok?: boolean } | null)?.ok === false;

/** Both ends stay: the newest of a console, and what came last into a scene. So does what has failed in a batch. */
function shortenList(list: readonly unknown[], most: number): readonly unknown[] {
	const half = most / 2;
	const middle = list.slice(half, -half);
	const failed = middle.filter(hasFailed);
	const missing = middle.length - failed.length;
	return missing > 0 ? [...list.slice(0, half), `${missing} more`, ...failed, ...list.slice(-half)] : list;
}

const write = (answer: unknown, most: number): string =>
	JSON.stringify(answer, (_, value) => {
		if (Array.isArray(value)) {
			return shortenList(value, most);
		}
		return isSummary(value) ? Object.fromEntries(Object.entries(value).filter(([name]) => !retold.includes(name))) : value;
	});

/**
 * An answer as agents read it. A long one loses first what they know, then the middle of its lists. What is long in itself, such as
 * the text of a script, was asked for.
 */
export function toText(answer: unknown): { text: string; isShortened: boolean } {
	const whole = JSON.stringify(answer);
	let text = whole;
	for (const most of [Number.POSITIVE_INFINITY, 500, 200, 100, 50, 20]) {
		if (text.length <= maxTextLength) {
			break;
		}
		text = write(answer, most);
	}
	return { text, isShortened: text.length < whole.length };
}
