import { Scene } from "korvale";

type Look = Pick<Scene, "fogMode" | "fogDensity">;

/** The engine's default, for scenes in metres: in centimetres, nothing beyond half a metre would be seen. */
const untouched = 0.1;
/** Half of the light is lost after 14 m. */
const usual = 0.0005;

export const isExponential = ({ fogMode }: Pick<Scene, "fogMode">): boolean =>
	fogMode === Scene.FOGMODE_EXP || fogMode === Scene.FOGMODE_EXP2;

/** The mode of a scene's fog together with its density as a single value, so that undo restores both. */
export class Fog {
	constructor(private readonly _scene: Scene) {}

	get look(): Look {
		const { fogMode, fogDensity } = this._scene;
		return { fogMode, fogDensity };
	}

	set look(look: Look) {
		Object.assign(this._scene, look);
	}

	/** A density that was never chosen starts with a useful one. */
	withMode(fogMode: number): Look {
		const { fogDensity } = this._scene;
		const isUntouched = isExponential({ fogMode }) && fogDensity === untouched;
		return { fogMode, fogDensity: isUntouched ? usual : fogDensity };
	}
}
