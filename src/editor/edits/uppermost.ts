import type { PlainRecord } from "korvale";
import { getKind } from "../../kinds/index.ts";
import { isNode } from "../../tools/guards/nodes.ts";

/**
 * The objects that hang below no other of them. The others come along and keep their parents: a span of rows also holds what
 * is inside the collapsed ones, and a model whose parts went one by one would fall apart.
 */
export function listUppermost<T extends object>(objects: readonly T[]): T[] {
	const all = new Set<unknown>(objects);
	return objects.filter((object) => {
		let above = getAbove(object);
		while (above && !all.has(above)) {
			above = getAbove(above);
		}
		return !above;
	});
}

function getAbove(object: object): object | null {
	if (isNode(object)) {
		return object.parent;
	}
	const { owner } = getKind(object) ?? {};
	return owner ? ((object as PlainRecord)[owner.property] as object | null) : null; // a node, a position or nothing
}
