export * from "./bone.ts";
export * from "./morphTarget.ts";
export * from "./morphTargetManager.ts";
export * from "./skeleton.ts";
