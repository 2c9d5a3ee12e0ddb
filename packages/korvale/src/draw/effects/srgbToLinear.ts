import { tsl, type Value } from "../tsl.ts";

/** As sRGB, linear 10,000. More would grow beyond what half floats hold, and leave black and coloured spots. */
const maxSrgb = 48.9;

/** From the sRGB values with which the scene was drawn to linear ones. */
export const srgbToLinear = (srgb: Value): Value => tsl.sRGBTransferEOTF(srgb.min(maxSrgb));

/** The same for a colour of the scene, with an alpha whose part above 1 tells what is emissive. */
export const linearColor = (srgb: Value): Value => tsl.vec4(srgbToLinear(srgb.rgb), srgb.a.min(1));

/** For effects that take both: `isDrawn` is 1 for a colour of the scene, 0 for one that other effects gave. */
export function linearIfDrawn(color: Value, isDrawn: Value): Value {
	const linear = tsl.vec4(color).toVar();
	tsl.If(isDrawn.greaterThan(0.5), () => {
		linear.assign(linearColor(linear));
	});
	return linear;
}
