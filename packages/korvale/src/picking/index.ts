import "./pickingRay.ts";
import "./pickScene.ts";

export * from "./pickingInfo.ts";
export * from "./ray.ts";
