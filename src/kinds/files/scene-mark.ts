import { type ListName, listNames, type Scene } from "korvale";

/** What several files share may have come with the damaged one, and is in use already. */
const shared: ListName[] = ["textures", "materials", "multiMaterials"];
// Users before what they use.
const lists = listNames.filter((name) => !shared.includes(name)).reverse();

/** Remembers how far the scene's lists reach, so that what a damaged file has half built can go again. */
export class SceneMark {
	private readonly _lengths: number[];

	constructor(private readonly _scene: Scene) {
		this._lengths = lists.map((name) => _scene[name].length);
	}

	disposeNewer(): void {
		for (const [index, name] of lists.entries()) {
			for (const object of this._scene[name].slice(this._lengths[index])) {
				object.dispose();
			}
		}
	}
}
