import { Sparkles } from "lucide-react";
import { isGPUParticleSystem } from "../tools/guards/particles.ts";
import { particleSystem } from "./particle-system.ts";

const { file: _file, add: _add, ...common } = particleSystem;

export const gpuParticleSystem: typeof particleSystem = {
	...common,
	classNames: ["GPUParticleSystem"],
	list: (scene) => scene.particleSystems.filter(isGPUParticleSystem),
	icon: Sparkles,
};
