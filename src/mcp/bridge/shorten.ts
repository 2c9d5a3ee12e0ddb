/**
 * Characters. Agents refuse an answer of more than some 25,000 tokens: they would never see the tree of a large scene, and would
 * repeat a long batch although it has succeeded.
 */
const maxTextLength = 40_000;

/** What tools return of an object beside its id and name. An agent that has just created many of them knows these values. */
const retold = [
	"className",
	"isEnabled",
	"parentId",
	"position",
	"positionInWorld",
	"rotation",
	"scaling",
	"direction",
	"isVisible",
	"materialId",
];

/** In the answer of `get_node` they were asked for. */
const isSummary = (value: unknown): value is object =>
	typeof value === "object" && value !== null && "parentId" in value && !("metadata" in value);

const hasFailed = (entry: unknown) => (entry as { ok?: boolean } | null)?.ok === false;

/**
 * Both ends of a list stay: the newest lines of the console and the newest objects of a scene are at the end. Failures in a batch
 * stay, too.
 */
function shortenList(list: readonly unknown[], most: number): readonly unknown[] {
	const half = most / 2;
	const middle = list.slice(half, -half);
	const failed = middle.filter(hasFailed);
	const missing = middle.length - failed.length;
	return missing > 0 ? [...list.slice(0, half), `${missing} more`, ...failed, ...list.slice(-half)] : list;
}

type Branch = Record<string, unknown> & { children: unknown[] };
const isBranch = (value: unknown): value is Branch => Array.isArray((value as Branch | null)?.children);

const countLevels = (list: readonly unknown[]): number =>
	list.reduce<number>((most, node) => (isBranch(node) ? Math.max(most, 1 + countLevels(node.children)) : most), 0);

/** `get_scene_hierarchy` answers what is left out when it is asked for a node above it. */
const cutBelow = (list: readonly unknown[], levels: number): unknown[] =>
	list.map((node) => {
		if (!isBranch(node) || node.children.length === 0) {
			return node;
		}
		return { ...node, children: levels > 1 ? cutBelow(node.children, levels - 1) : `${node.children.length} more` };
	});

/** Leaves out the lowest levels of a tree, but never those that were asked for: the first one, or the children of a single node. */
function shortenTree(answer: unknown): unknown {
	if (!Array.isArray(answer)) {
		return answer;
	}
	let shown: unknown[] = answer;
	const fewest = answer.length === 1 ? 2 : 1;
	for (let left = countLevels(answer) - 1; left >= fewest && JSON.stringify(shown).length > maxTextLength; left--) {
		shown = cutBelow(answer, left);
	}
	return shown;
}

const write = (answer: unknown, most: number): string =>
	JSON.stringify(answer, (_, value) => {
		if (Array.isArray(value)) {
			return shortenList(value, most);
		}
		return isSummary(value) ? Object.fromEntries(Object.entries(value).filter(([name]) => !retold.includes(name))) : value;
	});

/**
 * Shortens an answer to what agents accept. First it drops the lowest levels of a tree, then values that the agent knows, then the middle
 * of lists. Texts that are long in themselves, such as a script, stay, because they were asked for.
 */
export function toText(answer: unknown): { text: string; isShortened: boolean } {
	const whole = JSON.stringify(answer);
	const shown = shortenTree(answer);
	let text = JSON.stringify(shown);
	for (const most of [Number.POSITIVE_INFINITY, 500, 200, 100, 50, 20]) {
		if (text.length <= maxTextLength) {
			break;
		}
		text = write(shown, most);
	}
	return { text, isShortened: text.length < whole.length };
}
