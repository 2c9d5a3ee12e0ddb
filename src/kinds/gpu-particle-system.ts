import { GPUParticleSystem, type Node } from "korvale";
import { Sparkles } from "lucide-react";
import type { EditorWindow } from "../editor/editor-window.ts";
import { isAbstractMesh } from "../tools/guards/nodes.ts";
import { isGPUParticleSystem } from "../tools/guards/particles.ts";
import { configureAddedSystem, particleSystem } from "./particle-system.ts";

export function addGPUParticleSystem(editor: EditorWindow, emitter?: Node): GPUParticleSystem {
	const system = new GPUParticleSystem("New GPU Particle System", 100_000, editor.layout.preview.scene!);
	system.emitRate = 1000;
	return configureAddedSystem(system, emitter);
}

export const gpuParticleSystem: typeof particleSystem = {
	...particleSystem,
	classNames: ["GPUParticleSystem"],
	list: (scene) => scene.particleSystems.filter((system) => isGPUParticleSystem(system) && !system.isNodeGenerated),
	add: [{ id: "add-gpu-particle-system", text: "GPU Particle System", offeredBelow: isAbstractMesh, make: addGPUParticleSystem }],
	// Both kinds lie in one folder, and are read together.
	...(particleSystem.file && { file: { ...particleSystem.file, load: async () => {} } }),
	icon: Sparkles,
};
