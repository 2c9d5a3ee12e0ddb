/*
 * Describes particle systems that run on the CPU or the GPU to the editor: how they are listed,
 * added, read from records and cloned. Both add commands make a system with a capacity and rate of
 * their own, then pass it through one shared setup, which ties it to the emitter and fits its box
 * to the emitter's scale.
 */
import { type AbstractMesh, GPUParticleSystem, type Node, type ObjectOf, ParticleSystem, Vector3 } from "korvale";
import { Sparkle } from "lucide-react";
import type { EditorWindow } from "../editor/editor-window.ts";
import { isAbstractMesh } from "../tools/guards/nodes.ts";
import { isParticleSystem } from "../tools/guards/particles.ts";
import { giveNewIds } from "../tools/new-ids.ts";
import { listShown } from "../tools/scene/contents.ts";
import { fileForEach } from "./files/file-for-each.ts";
import type { ObjectKind } from "./kind.ts";

type AnySystem = ObjectOf<"particleSystems">;

/** What new systems of both kinds have: they wait for the user, and then fill a box around their mesh, however that is scaled. */
function configureAddedSystem<T extends AnySystem>(system: T, emitter: Node | undefined): T {
	giveNewIds(system);
	system.emitter = emitter as AbstractMesh; // only meshes offer the command
	const scaling = Vector3.One();
	// Without an emitter the scaling stays at one, and the box reaches 100 units each way.
	emitter?.getWorldMatrix().decompose(scaling);
	// The emitter's world matrix enlarges the box again, so its scale is divided out here: -100
	// gives 1 and 2 gives 50. The absolute value keeps the minimum below the maximum, and a scale
	// of 0 counts as 1, which avoids an infinite box.
	const [x, y, z] = scaling.asArray().map((scale) => 100 / (Math.abs(scale) || 1)) as [number, number, number];
	system.preventAutoStart = true;
	// Shows pictures with a see-through background as well as those on black, and lets them fade.
	system.blendMode = ParticleSystem.BLENDMODE_ADD;
	system.colorDead.a = 0;
	[system.minSize, system.maxSize] = [1, 100];
	system.direction1 = system.minEmitBox = new Vector3(-x, -y, -z);
	system.direction2 = system.maxEmitBox = new Vector3(x, y, z);
	return system;
}

export function addParticleSystem(editor: EditorWindow, emitter?: Node): ParticleSystem {
	const system = new ParticleSystem("New Particle System", 1000, editor.layout.preview.scene!);
	system.emitRate = 100;
	return configureAddedSystem(system, emitter);
}

export function addGPUParticleSystem(editor: EditorWindow, emitter?: Node): GPUParticleSystem {
	const system = new GPUParticleSystem("New GPU Particle System", 100_000, editor.layout.preview.scene!);
	system.emitRate = 1000;
	return configureAddedSystem(system, emitter);
}

export const particleSystem: ObjectKind<AnySystem> = {
	classNames: ["ParticleSystem"],
	// Systems that a graph generated belong to the mesh that built them, and are offered as its
	// companions instead.
	list: (scene) => listShown(scene, "particleSystems").filter((system) => isParticleSystem(system) && !system.isNodeGenerated),
	add: [
		{ id: "add-particle-system", text: "Particle System", offeredBelow: isAbstractMesh, make: addParticleSystem },
		{ id: "add-gpu-particle-system", text: "GPU Particle System", offeredBelow: isAbstractMesh, make: addGPUParticleSystem },
	],
	file: fileForEach<AnySystem>({
		folder: "particleSystems",
		words: "particle system",
		read(record, loading) {
			const { scene, rootUrl } = loading;
			// One folder holds both types. A record with no class name, or an unknown one, is read
			// as a CPU system.
			const type = record.className === "GPUParticleSystem" ? GPUParticleSystem : ParticleSystem;
			const system = type.Parse(record, scene, rootUrl);
			// A record that names no emitter is accepted. If it names one that wasn't found, the
			// system that was just parsed has to be disposed, or it would stay in the scene.
			if (!system.emitter && record.emitterId) {
				system.dispose();
				loading.warn(`The particle system "${system.name}" isn't shown: the object that emits it is gone.`);
				return null;
			}
			return system;
		},
	}),
	clone: (system, name) => system.clone(name, system.emitter),
	icon: Sparkle,
	owner: { property: "emitter", accepts: isAbstractMesh },
};
