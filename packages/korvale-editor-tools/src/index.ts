export { getAnimationTypeForObject } from "./animation/animation-type.ts";
