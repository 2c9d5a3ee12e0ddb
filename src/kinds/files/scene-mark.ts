import { type ListName, listNames, type ObjectLists } from "korvale";

/** What several files share may have come with the damaged one, and is in use already. */
const shared: ListName[] = ["textures", "materials", "multiMaterials"];
// Users before what they use.
const lists = listNames.filter((name) => !shared.includes(name)).reverse();

/** Remembers how far the lists of a load reach, so that what a damaged file has half built can go again. */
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
