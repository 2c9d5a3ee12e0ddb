import { digestText } from "../digest.ts";
import { getOwner } from "./contents.ts";

// Ids are unique within one scene only, and linked objects may get different ones each time they are loaded. Therefore, files of
// the edited scene refer to an object by its path: the ids of the links that lead to it, followed by its id in the files of its
// own scene. The path of an own object is simply its id. Games have all objects in one scene, and use plain ids.

interface Identified {
	id: string;
}

/** The original ids of linked objects that had to get new ones here. */
const storedIds = new WeakMap<object, string>();

/** Gives a linked object another id in this window. Its path stays. */
export function replaceId(object: Identified, id: string): void {
	if (!storedIds.has(object)) {
		storedIds.set(object, object.id);
	}
	object.id = id;
}

const getStoredId = (object: Identified): string => storedIds.get(object) ?? object.id;

/** Sums of two such numbers are exact. */
export const numberRange = 2 ** 52;

/** What is added to the ids of a link's objects, so that several links to one scene don't collide. */
export function getLinkShift({ id }: Identified): { shift: number; suffix: string } {
	const shift = digestText(id) % numberRange;
	return { shift, suffix: `-${shift.toString(36)}` };
}

/** How the files of the edited scene name an object. */
export function getObjectPath(object: Identified): string {
	const link = getOwner(object);
	return link ? `${getObjectPath(link)}/${getStoredId(object)}` : object.id;
}

/**
 * Finds an object by its path, or by an id from an older file; null while its link isn't loaded. `from`: the link whose files
 * contain the path.
 */
export function findByPath<T extends Identified>(objects: readonly T[], path: string, from: Identified | null = null): T | null {
	const whole = from ? `${getObjectPath(from)}/${path}` : path;
	const isTwin = (object: T) => {
		const id = getStoredId(object);
		const link = path !== id && path.startsWith(id) ? getOwner(object) : null;
		return link !== null && path === id + getLinkShift(link).suffix;
	};
	// Computing thousands of paths would take longer than a frame.
	const isMeant = (object: T) => whole.endsWith(getStoredId(object)) && getObjectPath(object) === whole;
	return objects.find(isMeant) ?? objects.find(({ id }) => id === path) ?? objects.find(isTwin) ?? null;
}
