export * from "./cascadedShadowGenerator.ts";
export * from "./clusteredLightContainer.ts";
export * from "./directionalLight.ts";
export * from "./hemisphericLight.ts";
export { Light } from "./light.ts";
export { photometricFactor } from "./photometricFactor.ts";
export * from "./pointLight.ts";
export { type ShadowFilter, ShadowGenerator } from "./shadowGenerator.ts";
export * from "./spotLight.ts";
