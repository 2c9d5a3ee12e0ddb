export { CinematicAnimationGroup, generateCinematicAnimationGroup, getLastCinematicFrame } from "./generate.ts";
export * from "./keys.ts";
export {
	type CinematicContext,
	findCinematicObject,
	getCinematicTarget,
	getCinematicValueType,
	parseCinematic,
	parseCinematicTrack,
	parseKeyFrameAnimations,
} from "./read.ts";
export type * from "./types.ts";
export { parseCinematicKeyValue } from "./values.ts";
