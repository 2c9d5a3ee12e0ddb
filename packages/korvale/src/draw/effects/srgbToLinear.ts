import { tsl, type Value } from "../tsl.ts";

/** As a shade, light of 10,000. More of it would grow beyond what half floats hold, and leave black and coloured spots. */
const brightest = 48.9;

/** The amounts of light behind the shades that the scene was drawn with. */
export const srgbToLinear = (shades: Value): Value => tsl.sRGBTransferEOTF(shades.min(brightest));

/** The same for a colour of the scene, whose alpha tells in its part above 1 what glows. */
export const linearColor = (shades: Value): Value => tsl.vec4(srgbToLinear(shades.rgb), shades.a.min(1));

/** For effects that take both: `isDrawn` is 1 for a colour of the scene, 0 for one that other effects gave. */
export function linearIfDrawn(color: Value, isDrawn: Value): Value {
	const light = tsl.vec4(color).toVar();
	tsl.If(isDrawn.greaterThan(0.5), () => {
		light.assign(linearColor(light));
	});
	return light;
}
