import { digestText } from "../digest.ts";
import { getOwner } from "./contents.ts";

// Ids are unique within one scene only, and here linked objects can have others from one opening to the next. What belongs to
// the edited scene therefore names an object by its path: the ids of the links on the way to it, and its id in the files of its
// own scene. The path of an own object is its id. In games all objects are in one scene, and are known by their ids.

interface Identified {
	id: string;
}

/** Ids that linked objects have in the files of their own scene, where they had to get others here. */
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

/** By which twins behind different links differ. */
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
 * The object that a path means, or an id in an older file; null while its link isn't there. `from`: the link with which the file
 * came that says so.
 */
export function findByPath<T extends Identified>(objects: readonly T[], path: string, from: Identified | null = null): T | null {
	const whole = from ? `${getObjectPath(from)}/${path}` : path;
	const isTwin = (object: T) => {
		const id = getStoredId(object);
		const link = path !== id && path.startsWith(id) ? getOwner(object) : null;
		return link !== null && path === id + getLinkShift(link).suffix;
	};
	// Thousands of paths would take longer to make than a frame.
	const isMeant = (object: T) => whole.endsWith(getStoredId(object)) && getObjectPath(object) === whole;
	return objects.find(isMeant) ?? objects.find(({ id }) => id === path) ?? objects.find(isTwin) ?? null;
}
