export * from "./cascadedShadowGenerator.ts";
export * from "./clusteredLightContainer.ts";
export * from "./directionalLight.ts";
export * from "./hemisphericLight.ts";
export * from "./light.ts";
export * from "./pointLight.ts";
export * from "./shadowGenerator.ts";
export * from "./spotLight.ts";
