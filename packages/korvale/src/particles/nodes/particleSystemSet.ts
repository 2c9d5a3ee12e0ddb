import { Node } from "../../scene/node.ts";
import type { BaseParticleSystem, EmitterSource } from "../baseParticleSystem.ts";

/** Particle systems that make one effect, and fly from the same point. */
export class ParticleSystemSet {
	readonly systems: BaseParticleSystem[];
	/** The emitter ends with the set. */
	ownsEmitter = false;
	private _emitter: EmitterSource = null;

	constructor(systems: BaseParticleSystem[]) {
		this.systems = systems;
	}

	get emitterNode(): EmitterSource {
		return this._emitter;
	}

	set emitterNode(emitter: EmitterSource) {
		this._emitter = emitter;
		for (const system of this.systems) {
			system.emitter = emitter;
		}
	}

	start(): void {
		for (const system of this.systems) {
			system.start();
		}
	}

	dispose(): void {
		for (const system of this.systems.splice(0)) {
			system.dispose();
		}
		if (this.ownsEmitter && this._emitter instanceof Node) {
			this._emitter.dispose();
		}
		this._emitter = null;
	}
}
