import { type ListName, listNames, type ObjectLists } from "korvale";

/** Not disposed after a failure: other files may already use these. */
const shared: ListName[] = ["textures", "materials", "multiMaterials"];
// Objects come before those that they use.
const lists = listNames.filter((name) => !shared.includes(name)).reverse();

/** Remembers the length of each list of a load. The result disposes what has come since: half-built objects from a damaged file. */
export function markLists(made: ObjectLists): () => void {
	const lengths = lists.map((name) => made[name].length);
	return () => {
		for (const [index, name] of lists.entries()) {
			for (const object of made[name].slice(lengths[index])) {
				object.dispose();
			}
		}
	};
}
