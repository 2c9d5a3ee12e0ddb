import { Sparkles } from "lucide-react";
import { isGPUParticleSystem } from "../tools/guards/particles.ts";
import { listShown } from "../tools/scene/contents.ts";
import { particleSystem } from "./particle-system.ts";

export const gpuParticleSystem: typeof particleSystem = {
	...particleSystem,
	classNames: ["GPUParticleSystem"],
	list: (scene) => listShown(scene, "particleSystems").filter((system) => isGPUParticleSystem(system) && !system.isNodeGenerated),
	add: [],
	// Both kinds lie in one folder, and are read together; menus offer them together, too.
	...(particleSystem.file && { file: { ...particleSystem.file, load: async () => {} } }),
	copy: () => null,
	icon: Sparkles,
};
