export { BaseParticleSystem, type EmitterSource } from "./baseParticleSystem.ts";
export * from "./emitters.ts";
export { CreateRandomTexture, GPUParticleSystem } from "./gpuParticleSystem.ts";
export { Color3Gradient, ColorGradient, FactorGradient } from "./gradients.ts";
export * from "./nodes/nodeParticleSystemSet.ts";
export * from "./nodes/particleBlock.ts";
export { getRangeContent, nodeParticleBlockKinds, type RangeContent } from "./nodes/particleBlockKinds.ts";
export * from "./nodes/particleSystemSet.ts";
export { ParticleSystem } from "./particleSystem.ts";
