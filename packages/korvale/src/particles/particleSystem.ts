import type { Color4 } from "../maths/color.ts";
import { Matrix } from "../maths/matrix.ts";
import { Vector3 } from "../maths/vector3.ts";
import type { PlainRecord } from "../misc/plainRecord.ts";
import { RegisterClass } from "../misc/registries.ts";
import type { Scene } from "../scene/index.ts";
import { BaseParticleSystem } from "./baseParticleSystem.ts";
import {
	ColorGradient,
	FactorGradient,
	factorAt,
	parseColors,
	parseFactors,
	serializeColors,
	serializeFactors,
	sortGradients,
} from "./gradients.ts";

const place = new Vector3();
const direction = new Vector3();
const world = new Matrix();
const scale = { x: 1, y: 1 };

/**
 * Numbers of all particles, those of each one side by side: a hundred thousand are gone through in a moment, and what shows
 * goes to the graphics card as it stands.
 */
export interface ParticleNumbers {
	/** Four each: place, and what share of its life has passed. */
	places: Float32Array;
	/** Four each: width, height, turn, and its luck, from 0 to 1. */
	looks: Float32Array;
	/** Four each: speed in the three directions, and of the turn. */
	speeds: Float32Array;
	/** Four each: age, what share of its life a second is, and what its width and height are multiplied by. */
	lives: Float32Array;
	/** Count the moments at which anything was changed, and at which the looks were: mostly they stay as they are. */
	version: number;
	looksVersion: number;
}

const inner = Symbol("particles");

/** Particles that the processor moves. */
export class ParticleSystem extends BaseParticleSystem {
	static readonly BILLBOARDMODE_ALL = 7;
	static readonly BILLBOARDMODE_Y = 2;
	/** Turned to the camera, and drawn out along their way. */
	static readonly BILLBOARDMODE_STRETCHED = 8;
	/** The same along the way that they take within the emitter's space. */
	static readonly BILLBOARDMODE_STRETCHED_LOCAL = 9;

	static override serializedFields = { isLocal: "value", isBillboardBased: "value", billboardMode: "value" } as never;

	/** Particles stay with the emitter when it moves. */
	isLocal = false;
	isBillboardBased = true;
	billboardMode: number = ParticleSystem.BILLBOARDMODE_ALL;
	/** Called for each new particle, with what its size is multiplied by. */
	onSizeAtCreation: ((scale: { x: number; y: number }) => void) | null = null;

	private _angularSpeedGradients: FactorGradient[] | null = null;
	private _sizeGradients: FactorGradient[] | null = null;
	private _colorGradients: ColorGradient[] | null = null;

	[inner]: { numbers: ParticleNumbers; count: number };

	constructor(name: string, capacity: number, scene: Scene) {
		super(name, capacity, scene);
		this[inner] = { numbers: makeNumbers(capacity), count: 0 };
	}

	getClassName(): string {
		return "ParticleSystem";
	}

	/** New particles come, or some are still in the air. */
	get isAlive(): boolean {
		return this.isStarted || this[inner].count > 0;
	}

	reset(): void {
		this[inner].count = 0;
	}

	_reset(): void {
		this[inner].numbers = makeNumbers(this._capacity);
		this[inner].count = 0;
	}

	getActiveCount(): number {
		return this[inner].count;
	}

	/** For drawing: those of the first `getActiveCount()` particles count. */
	get _numbers(): ParticleNumbers {
		return this[inner].numbers;
	}

	// ── Gradients ──

	getAngularSpeedGradients = (): FactorGradient[] | null => this._angularSpeedGradients;
	getSizeGradients = (): FactorGradient[] | null => this._sizeGradients;
	getColorGradients = (): ColorGradient[] | null => this._colorGradients;

	addAngularSpeedGradient(gradient: number, factor: number, factor2?: number): void {
		this._angularSpeedGradients = addPoint(this._angularSpeedGradients, new FactorGradient(gradient, factor, factor2));
	}

	addSizeGradient(gradient: number, factor: number, factor2?: number): void {
		this._sizeGradients = addPoint(this._sizeGradients, new FactorGradient(gradient, factor, factor2));
	}

	addColorGradient(gradient: number, color: Color4, color2?: Color4): void {
		this._colorGradients = addPoint(this._colorGradients, new ColorGradient(gradient, color, color2));
	}

	removeAngularSpeedGradient(gradient: number): void {
		removePoint(this._angularSpeedGradients, gradient);
	}

	removeSizeGradient(gradient: number): void {
		removePoint(this._sizeGradients, gradient);
	}

	removeColorGradient(gradient: number): void {
		removePoint(this._colorGradients, gradient);
	}

	// ── Moving on ──

	protected _move(seconds: number): void {
		const own = this[inner];
		if (own.count === 0) {
			return;
		}
		const { places, looks, speeds, lives } = own.numbers;
		const spins = sortGradients(this._angularSpeedGradients);
		const sizes = sortGradients(this._sizeGradients);
		const [fallX, fallY, fallZ] = [this.gravity.x * seconds, this.gravity.y * seconds, this.gravity.z * seconds];
		const isFalling = fallX !== 0 || fallY !== 0 || fallZ !== 0;
		let { count } = own;
		let hasNewLooks = spins !== null || sizes !== null;
		for (let index = 0; index < count; index++) {
			const at = index * 4;
			const age = lives[at]! + seconds;
			const moment = age * lives[at + 1]!;
			if (moment >= 1) {
				// The last one takes the place, and is looked at next.
				count--;
				for (const numbers of [places, looks, speeds, lives]) {
					numbers.copyWithin(at, count * 4, count * 4 + 4);
				}
				hasNewLooks = true;
				index--;
				continue;
			}
			lives[at] = age;
			places[at + 3] = moment;
			if (isFalling) {
				speeds[at]! += fallX;
				speeds[at + 1]! += fallY;
				speeds[at + 2]! += fallZ;
			}
			places[at]! += speeds[at]! * seconds;
			places[at + 1]! += speeds[at + 1]! * seconds;
			places[at + 2]! += speeds[at + 2]! * seconds;
			const spin = spins ? factorAt(spins, moment, looks[at + 3]!) : speeds[at + 3]!;
			if (spin !== 0) {
				looks[at + 2]! += spin * seconds;
				hasNewLooks = true;
			}
			if (sizes) {
				const size = factorAt(sizes, moment, looks[at + 3]!);
				looks[at] = size * lives[at + 2]!;
				looks[at + 1] = size * lives[at + 3]!;
			}
		}
		own.count = count;
		own.numbers.version++;
		own.numbers.looksVersion += Number(hasNewLooks);
	}

	protected _emit(due: number): void {
		const own = this[inner];
		const { places, looks, speeds, lives } = own.numbers;
		const born = Math.min(due, Math.floor(this._capacity) - own.count);
		if (born <= 0) {
			return;
		}
		world.copyFrom(this.isLocal ? Matrix.Identity() : this._getEmitterMatrix());
		const sizes = sortGradients(this._sizeGradients);
		for (let count = 0; count < born; count++) {
			const index = own.count++;
			this.particleEmitterType.emit(place, direction);
			Vector3.TransformPoint(place, world, place);
			Vector3.TransformDirection(direction, world, direction);
			const power = between(this.minEmitPower, this.maxEmitPower);
			const luck = Math.random();
			const size = sizes ? factorAt(sizes, 0, luck) : between(this.minSize, this.maxSize);
			scale.x = scale.y = 1;
			this.onSizeAtCreation?.(scale);
			places.set([place.x, place.y, place.z, 0], index * 4);
			looks.set([size * scale.x, size * scale.y, 0, luck], index * 4);
			const spin = between(this.minAngularSpeed, this.maxAngularSpeed);
			speeds.set([direction.x * power, direction.y * power, direction.z * power, spin], index * 4);
			lives.set([0, 1 / Math.max(1e-3, between(this.minLifeTime, this.maxLifeTime)), scale.x, scale.y], index * 4);
		}
		own.numbers.version++;
		own.numbers.looksVersion++;
	}

	// ── Files ──

	override serialize(includeTextures = true): PlainRecord {
		const record = super.serialize(includeTextures);
		record.angularSpeedGradients = serializeFactors(this._angularSpeedGradients);
		record.sizeGradients = serializeFactors(this._sizeGradients);
		record.colorGradients = serializeColors(this._colorGradients);
		return record;
	}

	static Parse(record: PlainRecord, scene: Scene, rootUrl = ""): ParticleSystem {
		const system = new ParticleSystem(record.name ?? "", record.capacity ?? 1000, scene);
		system._readRecord(record, rootUrl);
		system._angularSpeedGradients = parseFactors(record.angularSpeedGradients);
		system._sizeGradients = parseFactors(record.sizeGradients);
		system._colorGradients = parseColors(record.colorGradients);
		if (!system.preventAutoStart) {
			system.start();
		}
		return system;
	}
}

const between = (low: number, high: number) => low + Math.random() * (high - low);

function makeNumbers(capacity: number): ParticleNumbers {
	const size = Math.max(1, Math.floor(capacity));
	const [places, looks, speeds, lives] = [0, 1, 2, 3].map(() => new Float32Array(size * 4)) as Float32Array[] & { length: 4 };
	return { places, looks, speeds, lives, version: 0, looksVersion: 0 };
}

function addPoint<T>(points: T[] | null, point: T): T[] {
	const list = points ?? [];
	list.push(point);
	return list;
}

function removePoint(points: { gradient: number }[] | null, gradient: number): void {
	const index = points?.findIndex((point) => point.gradient === gradient) ?? -1;
	if (index >= 0) {
		points!.splice(index, 1);
	}
}

RegisterClass("KORVALE.ParticleSystem", ParticleSystem);
