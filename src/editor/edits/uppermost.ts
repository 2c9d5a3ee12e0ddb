import type { PlainRecord } from "korvale";
import { getKind } from "../../kinds/index.ts";
import { isNode } from "../../tools/guards/nodes.ts";
import { isNodeLocked } from "../../tools/node/metadata.ts";
import { toast } from "../../ui/toaster.tsx";

/**
 * Of these objects, those without an ancestor among them. All others are moved with their parents: a range of selected rows also
 * contains the children in collapsed rows, and a model would fall apart if its parts were moved one by one.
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

/**
 * What the user has chosen, for edits that move or remove it: the uppermost of these objects, without what is locked or hangs below
 * that.
 */
export const listChosen = <T extends object>(objects: readonly T[]): T[] => leaveLocked(listUppermost(objects));

/** The user is told what stays. */
export function leaveLocked<T extends object>(objects: readonly T[]): T[] {
	const held = objects.filter(isHeld);
	if (held.length > 0) {
		const subject = held.length === 1 ? `"${(held[0] as { name?: string }).name}" is` : `${held.length} objects are`;
		toast.info(`${subject} locked, and left as before. "Locked" in the menu of a row in the scene tree changes that.`, { id: "locked" });
	}
	return objects.filter((object) => !held.includes(object));
}

/** Locked, or below something that is. */
export function isHeld(object: object): boolean {
	const above = getAbove(object);
	return (isNode(object) && isNodeLocked(object)) || (above !== null && isHeld(above));
}

function getAbove(object: object): object | null {
	if (isNode(object)) {
		return object.parent;
	}
	const { owner } = getKind(object) ?? {};
	return owner ? ((object as PlainRecord)[owner.property] as object | null) : null; // a node, a position or nothing
}
