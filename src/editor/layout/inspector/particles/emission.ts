import type { BaseParticleSystem, ParticleEmitter, Vector3 } from "korvale";
import { isNode } from "../../../../tools/guards/nodes.ts";
import { getWorldScale } from "../../../../tools/node/parent-space.ts";

interface Source {
	particleEmitterType: ParticleEmitter;
	minEmitPower: number;
	maxEmitPower: number;
}

/** What the particles of a new system are away from its mesh, and fly in a second. */
const usualLength = 100;
const lengths = ["radius", "height"] as const;
const vectors = ["direction1", "direction2", "minEmitBox", "maxEmitBox"] as const;

type Sizes = Partial<Record<(typeof lengths)[number], number> & Record<(typeof vectors)[number], Vector3>>;

/** Others emit outwards, in directions whose length is always 1: only their power makes particles fast. */
const isDirected = (emitter: ParticleEmitter) => "direction1" in emitter;

/** Where the particles of a system come from, for the inspector. */
export class Emission {
	constructor(private readonly _system: BaseParticleSystem) {}

	get source(): Source {
		const { particleEmitterType, minEmitPower, maxEmitPower } = this._system;
		return { particleEmitterType, minEmitPower, maxEmitPower };
	}

	set source(source: Source) {
		Object.assign(this._system, source);
	}

	/** Another emitter is as large in the world as that of a new system, and its particles stay as fast. */
	withEmitter(particleEmitterType: ParticleEmitter): Source {
		const { emitter, particleEmitterType: previous, minEmitPower, maxEmitPower } = this._system;
		const size = usualLength / (isNode(emitter) ? getWorldScale(emitter) : 1);
		const sizes = particleEmitterType as Sizes; // each class has some of them
		for (const name of lengths.filter((name) => sizes[name] !== undefined)) {
			sizes[name]! *= size;
		}
		for (const name of vectors) {
			sizes[name]?.scaleInPlace(size);
		}
		if ("angle" in particleEmitterType) {
			particleEmitterType.angle = Math.PI / 4; // with 180°, it would be a disc
		}
		const power = size ** (Number(isDirected(previous)) - Number(isDirected(particleEmitterType)));
		return { particleEmitterType, minEmitPower: minEmitPower * power, maxEmitPower: maxEmitPower * power };
	}
}
