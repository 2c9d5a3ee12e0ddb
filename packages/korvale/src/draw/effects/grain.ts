import { tsl, type Value } from "../tsl.ts";

/** From 0 to 1, another number for each pixel, and evenly spread among neighbours: blurs make an even shade of it. */
export const grain = (): Value => tsl.interleavedGradientNoise(tsl.screenCoordinate.xy);
