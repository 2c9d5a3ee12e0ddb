import { Constants, type Engine } from "korvale";

/** The kind of numbers in which effects draw: every card that an engine starts on has half floats. */
export function getHdrTextureType(_engine: Engine): number {
	return Constants.TEXTURETYPE_HALF_FLOAT;
}
