import { Constants, type Engine } from "korvale";

/** The kind of numbers that effects render to: every GPU on which an engine starts has half floats. */
export function getHdrTextureType(_engine: Engine): number {
	return Constants.TEXTURETYPE_HALF_FLOAT;
}
