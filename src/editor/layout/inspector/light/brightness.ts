import { Light, photometricFactor } from "korvale";

interface Unit {
	intensityMode: number;
	radius: number;
}

/** That of new lights: nearly a point, whose surface gives no light. */
const untouched = 0.00001;

/** How the intensity of a light is meant, for the inspector. */
export class Brightness {
	constructor(private readonly _light: Light) {}

	get unit(): Unit {
		const { intensityMode, radius } = this._light;
		return { intensityMode, radius };
	}

	set unit(unit: Unit) {
		Object.assign(this._light, unit);
	}

	/** A light that is measured by its surface gets one with which it stays as bright. */
	withMode(intensityMode: number): Unit {
		const { radius } = this._light;
		const needsSurface = intensityMode === Light.INTENSITYMODE_LUMINANCE && radius === untouched;
		return { intensityMode, radius: needsSurface ? Math.sqrt(photometricFactor(this._light) / Math.PI) : radius };
	}
}
