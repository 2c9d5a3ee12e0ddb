import type { PlainRecord } from "korvale";

type Id = string | number;

/** Under which a file of a scene names the object to which its own belongs, or a part of that. */
const links = /^(parent|skeleton|mesh|masterMesh|emitter|target|light)Id$/;

function listIds(file: PlainRecord | null): { own: Id[]; linked: Id[] } {
	const own: Id[] = [];
	const linked: Id[] = [];
	// Visits all values, however deep.
	JSON.stringify(file, (key, value) => {
		if (key === "id" || key === "uniqueId") {
			own.push(value);
		} else if (links.test(key)) {
			linked.push(value);
		}
		return value;
	});
	return { own, linked };
}

/**
 * Which of `others` belong to the same models as the objects in `files`, directly or through further ones: the nodes above and below
 * them, bones, animations, effects. Null stands for files that can't be read.
 */
export function findBelonging(files: (PlainRecord | null)[], others: ReadonlyMap<string, PlainRecord | null>): string[] {
	const found: string[] = [];
	let left = [...others].map(([name, file]) => ({ name, ...listIds(file) }));
	for (let added = files.map(listIds); added.length > 0; ) {
		const own = new Set(added.flatMap((ids) => ids.own));
		const linked = new Set(added.flatMap((ids) => ids.linked));
		const next = left.filter((ids) => ids.linked.some((id) => own.has(id)) || ids.own.some((id) => linked.has(id)));
		found.push(...next.map(({ name }) => name));
		left = left.filter((ids) => !next.includes(ids));
		added = next;
	}
	return found;
}
