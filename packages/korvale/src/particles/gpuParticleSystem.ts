import type { Vector3 } from "../maths/vector3.ts";
import type { PlainRecord } from "../misc/plainRecord.ts";
import { RegisterClass } from "../misc/registries.ts";
import type { Scene } from "../scene/index.ts";
import { type BaseTexture, RawTexture, type TextureOwner } from "../textures/index.ts";
import { BaseParticleSystem } from "./baseParticleSystem.ts";
import { SlotRing, type SpawnedSlots } from "./slotRing.ts";

const usualTextureSize = 1024;
/** No GPU takes wider ones. A damaged file may ask for more than the memory holds. */
const maxTextureSize = 32_768;

/** A row of random numbers from 0 to 1, four side by side. */
export function CreateRandomTexture(size: number, owner: TextureOwner): RawTexture {
	const numbers = Float32Array.from({ length: size * 4 }, Math.random);
	const texture = new RawTexture(numbers, size, 1, owner as Scene); // both kinds of owners do
	texture.name = "gpu-particle-system-random-texture";
	return texture;
}

/** What has happened to the particles since they were last moved. */
export interface ParticleStep {
	seconds: number;
	spawned: SpawnedSlots;
	/** The emitter's velocity. */
	drift: Vector3;
}

/** After a longer pause, particles that were spawned before it aren't simulated any more. */
const maxSteps = 60;

const inner = Symbol("particles");

/**
 * Particles that are simulated on the GPU, a million at once. Here is only known which slots of the GPU's buffers get new
 * ones in each frame; all that is random comes from two textures.
 */
export class GPUParticleSystem extends BaseParticleSystem {
	[inner]: { slots: SlotRing; steps: ParticleStep[]; random: [BaseTexture, BaseTexture] };

	constructor(name: string, capacity: number, scene: Scene, randomTextureSize = usualTextureSize) {
		super(name, capacity, scene);
		const random = () => CreateRandomTexture(Math.min(randomTextureSize, maxTextureSize), scene.getEngine());
		this[inner] = { slots: new SlotRing(toCount(capacity)), steps: [], random: [random(), random()] };
	}

	getClassName(): string {
		return "GPUParticleSystem";
	}

	get isStopped(): boolean {
		return !this.isStarted;
	}

	get _randomTexture(): BaseTexture {
		return this[inner].random[0];
	}

	set _randomTexture(texture: BaseTexture) {
		this[inner].random[0] = texture;
	}

	get _randomTexture2(): BaseTexture {
		return this[inner].random[1];
	}

	set _randomTexture2(texture: BaseTexture) {
		this[inner].random[1] = texture;
	}

	reset(): void {
		this[inner].slots.clear();
		this[inner].steps = [];
	}

	_reset(): void {
		this[inner].slots = new SlotRing(toCount(this._capacity));
		this[inner].steps = [];
	}

	getActiveCount(): number {
		return this[inner].slots.count();
	}

	/** For drawing: others after a change of the capacity. */
	get _slots(): SlotRing {
		return this[inner].slots;
	}

	/** For drawing, once each: what the GPU has to do. */
	_takeSteps(): ParticleStep[] {
		return this[inner].steps.splice(0);
	}

	protected _move(seconds: number): void {
		const { slots, steps } = this[inner];
		if (slots.used === 0 && !this.isStarted) {
			return;
		}
		slots.advance(seconds);
		steps.push({ seconds, spawned: [0, 0, 0, 0], drift: this._emitterDrift.clone() });
		if (steps.length > maxSteps) {
			const [first, second] = steps.splice(0, 2) as [ParticleStep, ParticleStep];
			steps.unshift({ ...second, seconds: first.seconds + second.seconds });
		}
	}

	protected _emit(due: number): void {
		const { slots, steps } = this[inner];
		const max = Math.max(minLife, this.minLifeTime, this.maxLifeTime);
		const min = Math.max(minLife, Math.min(this.minLifeTime, this.maxLifeTime));
		steps.at(-1)!.spawned = slots.take(due, min, max);
	}

	override serialize(includeTextures = true): PlainRecord {
		const record = super.serialize(includeTextures);
		record.randomTextureSize = this._randomTexture.getSize().width;
		return record;
	}

	static Parse(record: PlainRecord, scene: Scene, rootUrl = ""): GPUParticleSystem {
		const system = new GPUParticleSystem(record.name ?? "", record.capacity ?? 1000, scene, record.randomTextureSize);
		system._readRecord(record, rootUrl);
		if (!system.preventAutoStart) {
			system.start();
		}
		return system;
	}

	override dispose(disposeTexture = true): void {
		super.dispose(disposeTexture);
		for (const texture of this[inner].random) {
			texture.dispose();
		}
	}
}

/** In seconds. */
export const minLife = 1e-3;

const toCount = (capacity: number) => Math.max(1, Math.floor(capacity));

RegisterClass("KORVALE.GPUParticleSystem", GPUParticleSystem);
