import { tsl, type Value } from "../shaderWords.ts";

/** As a shade, light of 10,000. More of it would grow beyond what half floats hold, and leave black and coloured spots. */
const brightest = 48.9;

/** The amounts of light behind the shades that the scene was drawn with. */
export const drawnLight = (shades: Value): Value => tsl.sRGBTransferEOTF(shades.min(brightest));
