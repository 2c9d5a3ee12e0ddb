// Surfaces with a character of their own: sky, water, grids. To add one: a class with its `customShader` beside these,
// registered under its name, so that files know it.

export { CellMaterial } from "./cellMaterial.ts";
export { FireMaterial } from "./fireMaterial.ts";
export { GradientMaterial } from "./gradientMaterial.ts";
export { GridMaterial } from "./gridMaterial.ts";
export { LavaMaterial } from "./lavaMaterial.ts";
export { NormalMaterial } from "./normalMaterial.ts";
export { SkyMaterial } from "./skyMaterial.ts";
export { TriPlanarMaterial } from "./triPlanarMaterial.ts";
export { WaterMaterial } from "./waterMaterial.ts";
