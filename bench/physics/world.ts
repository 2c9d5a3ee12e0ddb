export * from "../../packages/korvale/src/index.ts";
export { getPhysicsLibrary } from "../../packages/korvale/src/physics/simulation/library.ts";
