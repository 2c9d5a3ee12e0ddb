import { tsl, type Value } from "../tsl.ts";

/** Interleaved gradient noise from 0 to 1, evenly spread among neighbours: blurs make an even value of it. */
export const ditherNoise = (): Value => tsl.interleavedGradientNoise(tsl.screenCoordinate.xy);
