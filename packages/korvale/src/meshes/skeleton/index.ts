export * from "./bone.ts";
export { type MorphKey, MorphTarget } from "./morphTarget.ts";
export * from "./morphTargetManager.ts";
export * from "./skeleton.ts";
