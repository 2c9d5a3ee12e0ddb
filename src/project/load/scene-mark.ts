import type { Scene } from "korvale";

const lists = [
	"meshes",
	"transformNodes",
	"lights",
	"cameras",
	"animationGroups",
	"morphTargetManagers",
	"skeletons",
	"geometries",
] as const;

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
