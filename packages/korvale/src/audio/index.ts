export { getAudioOutput, listenFrom } from "./audioOutput.ts";
export * from "./sound.ts";
export { SpatialSound } from "./spatialSound.ts";
