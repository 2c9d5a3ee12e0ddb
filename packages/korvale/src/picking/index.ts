import "./pickingRay.ts";
import "./pickScene.ts";

export { PreparePicking } from "./meshTriangles.ts";
export * from "./pickingInfo.ts";
export * from "./ray.ts";
