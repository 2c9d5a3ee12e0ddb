import { type ListName, listNames, type ObjectLists } from "korvale";

/** Not disposed after a failure: other files may already use these. */
const shared: ListName[] = ["textures", "materials", "multiMaterials"];
// Objects come before those that they use.
const lists = listNames.filter((name) => !shared.includes(name)).reverse();

/** Remembers the length of each list of a load, so that a half-built object from a damaged file can be removed again. */
export class SceneMark {
	private readonly _lengths: number[];

	constructor(private readonly _made: ObjectLists) {
		this._lengths = lists.map((name) => _made[name].length);
	}

	disposeNewer(): void {
		for (const [index, name] of lists.entries()) {
			for (const object of this._made[name].slice(this._lengths[index])) {
				object.dispose();
			}
		}
	}
}
