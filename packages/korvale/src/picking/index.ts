export * from "./pickingInfo.ts";
export * from "./pickingRay.ts";
export * from "./pickScene.ts";
export * from "./ray.ts";
