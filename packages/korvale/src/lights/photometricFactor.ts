import type { Light } from "./light.ts";

/** From the unit in which a light's intensity is given to its luminous intensity. */
export function photometricFactor(light: Light): number {
	switch (light.intensityMode) {
		case 1:
			// Light.INTENSITYMODE_LUMINOUSPOWER: all that it gives, spread over the directions. Those of a spot count as a disc of
			// them, whatever its angle, so that a wider cone isn't darker.
			return light.getClassName() === "SpotLight" ? 1 / Math.PI : 1 / (4 * Math.PI);
		case 4:
			// Light.INTENSITYMODE_LUMINANCE: what each part of its surface gives.
			return Math.PI * light.radius ** 2;
		default:
			return 1;
	}
}
