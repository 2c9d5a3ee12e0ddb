import { tsl, type Value } from "../tsl.ts";

/** As sRGB, linear 10,000. More would grow beyond what half floats hold, and leave black and coloured spots. */
const brightest = 48.9;

/** From the sRGB values with which the scene was drawn to linear ones. */
export const srgbToLinear = (shades: Value): Value => tsl.sRGBTransferEOTF(shades.min(brightest));

/** The same for a colour of the scene, with an alpha whose part above 1 tells what is emissive. */
export const linearColor = (shades: Value): Value => tsl.vec4(srgbToLinear(shades.rgb), shades.a.min(1));

/** For effects that take both: `isDrawn` is 1 for a colour of the scene, 0 for one that other effects gave. */
export function linearIfDrawn(color: Value, isDrawn: Value): Value {
	const light = tsl.vec4(color).toVar();
	tsl.If(isDrawn.greaterThan(0.5), () => {
		light.assign(linearColor(light));
	});
	return light;
}
