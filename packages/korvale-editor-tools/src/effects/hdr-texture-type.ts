import { Constants, type Engine } from "korvale";

/** The texture type to which effects render. Every GPU that the engine supports has half floats. */
export function getHdrTextureType(_engine: Engine): number {
	return Constants.TEXTURETYPE_HALF_FLOAT;
}
