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

const position = new Vector3();
const direction = new Vector3();
const world = new Matrix();
const scale = { x: 1, y: 1 };
const still = Vector3.Zero();

/**
 * The data of all particles as one array for each property, so that a hundred thousand can be updated quickly, and sent to the
 * GPU without conversion.
 */
export interface ParticleNumbers {
	/** Four numbers each: position, and the elapsed fraction of its life. */
	positions: Float32Array;
	/** Four numbers each: the change of these four per second. */
	speeds: Float32Array;
	/** Four numbers each: width, height, rotation, and a random number from 0 to 1. */
	looks: Float32Array;
	/** Four numbers each: factors for width and height, angular speed. */
	builds: Float32Array;
	/** Versions that increase when anything was changed, and when the appearance was, which is rare. */
	version: number;
	looksVersion: number;
}

const inner = Symbol("particles");

/** Particles that are simulated on the CPU. */
export class ParticleSystem extends BaseParticleSystem {
	static readonly BILLBOARDMODE_ALL = 7;
	static readonly BILLBOARDMODE_Y = 2;
	/** Billboards that are stretched along the particles' velocity. */
	static readonly BILLBOARDMODE_STRETCHED = 8;
	/** The same, along their velocity relative to the emitter. */
	static readonly BILLBOARDMODE_STRETCHED_LOCAL = 9;

	static override serializedFields = { isLocal: "value", isBillboardBased: "value", billboardMode: "value" } as never;

	/** Particles stay with the emitter when it moves. */
	isLocal = false;
	isBillboardBased = true;
	billboardMode: number = ParticleSystem.BILLBOARDMODE_ALL;
	/** Called for each new particle with the factor for its size, which can be changed. */
	onSizeAtCreation: ((scale: { x: number; y: number }) => void) | null = null;

	_angularSpeedGradients: FactorGradient[] | null = null;
	_sizeGradients: FactorGradient[] | null = null;
	_colorGradients: ColorGradient[] | null = null;

	/** `isTurning`: some particles rotate. */
	[inner]: { numbers: ParticleNumbers; count: number; isTurning: boolean };

	constructor(name: string, capacity: number, scene: Scene) {
		// Comes first, because the system must not be added to the scene if there isn't enough memory.
		const numbers = makeNumbers(capacity);
		super(name, capacity, scene);
		this[inner] = { numbers, count: 0, isTurning: false };
	}

	getClassName(): string {
		return "ParticleSystem";
	}

	/** Particles are being emitted, or some are still alive. */
	get isAlive(): boolean {
		return this.isStarted || this[inner].count > 0;
	}

	reset(): void {
		this[inner].count = 0;
		this[inner].isTurning = false;
	}

	_reset(): void {
		this[inner].numbers = makeNumbers(this._capacity);
		this.reset();
	}

	getActiveCount(): number {
		return this[inner].count;
	}

	/** For the renderer: the data of the first `getActiveCount()` particles. */
	get _numbers(): ParticleNumbers {
		return this[inner].numbers;
	}

	/** The emitter's own velocity, subtracted from the one along which particles are stretched. */
	get _drift(): Vector3 {
		const isFollowed = this.billboardMode === ParticleSystem.BILLBOARDMODE_STRETCHED_LOCAL && !this.isLocal;
		return isFollowed ? this._emitterDrift : still;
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

	// ── Update ──

	protected _move(seconds: number): void {
		const own = this[inner];
		if (own.count === 0) {
			return;
		}
		const { numbers } = own;
		if (this.gravity.x !== 0 || this.gravity.y !== 0 || this.gravity.z !== 0) {
			fall(numbers, own.count, this.gravity, seconds);
		}
		let hasNewLooks = false;
		if (fly(numbers, own.count, seconds)) {
			own.count = removeDead(numbers, own.count);
			hasNewLooks = true;
		}
		const [spins, sizes] = [sortGradients(this._angularSpeedGradients), sortGradients(this._sizeGradients)];
		if (spins || own.isTurning) {
			rotate(numbers, own.count, spins, seconds);
			hasNewLooks = true;
		}
		if (sizes) {
			grow(numbers, own.count, sizes);
			hasNewLooks = true;
		}
		numbers.version++;
		numbers.looksVersion += Number(hasNewLooks);
	}

	protected _emit(due: number, age: number, gap: number): void {
		const own = this[inner];
		const { positions, speeds, looks, builds } = own.numbers;
		const born = Math.min(due, Math.floor(this._capacity) - own.count);
		if (born <= 0) {
			return;
		}
		world.copyFrom(this.isLocal ? Matrix.Identity() : this._getEmitterMatrix());
		const drift = this.isLocal ? still : this._emitterDrift;
		const sizes = sortGradients(this._sizeGradients);
		for (let count = 0; count < born; count++) {
			const index = own.count++;
			this.particleEmitterType.emit(position, direction);
			Vector3.TransformPoint(position, world, position);
			Vector3.TransformDirection(direction, world, direction);
			const power = between(this.minEmitPower, this.maxEmitPower);
			const random = Math.random();
			const size = sizes ? factorAt(sizes, 0, random) : between(this.minSize, this.maxSize);
			scale.x = scale.y = 1;
			this.onSizeAtCreation?.(scale);
			const shareOfSecond = 1 / Math.max(1e-3, between(this.minLifeTime, this.maxLifeTime));
			const spin = between(this.minAngularSpeed, this.maxAngularSpeed);
			own.isTurning ||= spin !== 0;
			const passed = age + count * gap;
			direction.scaleInPlace(power);
			position.addInPlace(direction.subtract(drift).scaleInPlace(passed));
			positions.set([position.x, position.y, position.z, passed * shareOfSecond], index * 4);
			speeds.set([direction.x, direction.y, direction.z, shareOfSecond], index * 4);
			looks.set([size * scale.x, size * scale.y, spin * passed, random], index * 4);
			builds.set([scale.x, scale.y, spin, 0], index * 4);
		}
		own.numbers.version++;
		own.numbers.looksVersion++;
	}

	// ── Files ──

	override clone(...[name, emitter, sharesTexture]: Parameters<BaseParticleSystem["clone"]>): this {
		return Object.assign(super.clone(name, emitter, sharesTexture), { onSizeAtCreation: this.onSizeAtCreation });
	}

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
	const make = () => new Float32Array(size * 4);
	return { positions: make(), speeds: make(), looks: make(), builds: make(), version: 0, looksVersion: 0 };
}

// ── Steps for all particles: loops with a single purpose are many times faster than one loop for everything ──

function fall({ speeds }: ParticleNumbers, count: number, { x, y, z }: Vector3, seconds: number): void {
	const [moreX, moreY, moreZ] = [x * seconds, y * seconds, z * seconds];
	for (let at = 0; at < count * 4; at += 4) {
		speeds[at]! += moreX;
		speeds[at + 1]! += moreY;
		speeds[at + 2]! += moreZ;
	}
}

/** Returns whether the life of any particle has ended. */
function fly({ positions, speeds }: ParticleNumbers, count: number, seconds: number): boolean {
	let hasDead = false;
	for (let at = 0; at < count * 4; at += 4) {
		positions[at]! += speeds[at]! * seconds;
		positions[at + 1]! += speeds[at + 1]! * seconds;
		positions[at + 2]! += speeds[at + 2]! * seconds;
		const moment = positions[at + 3]! + speeds[at + 3]! * seconds;
		positions[at + 3] = moment;
		hasDead ||= moment >= 1;
	}
	return hasDead;
}

/** Replaces dead particles by the last ones. Returns how many are left. */
function removeDead({ positions, speeds, looks, builds }: ParticleNumbers, count: number): number {
	let left = count;
	for (let index = 0; index < left; index++) {
		while (index < left && positions[index * 4 + 3]! >= 1) {
			left--;
			for (const numbers of [positions, speeds, looks, builds]) {
				numbers.copyWithin(index * 4, left * 4, left * 4 + 4);
			}
		}
	}
	return left;
}

/** At the speed with which they were spawned, or with the one that the gradient says. */
function rotate(
	{ positions, looks, builds }: ParticleNumbers,
	count: number,
	spins: readonly FactorGradient[] | null,
	seconds: number,
): void {
	for (let at = 0; at < count * 4; at += 4) {
		looks[at + 2]! += (spins ? factorAt(spins, positions[at + 3]!, looks[at + 3]!) : builds[at + 2]!) * seconds;
	}
}

function grow({ positions, looks, builds }: ParticleNumbers, count: number, sizes: readonly FactorGradient[]): void {
	for (let at = 0; at < count * 4; at += 4) {
		const size = factorAt(sizes, positions[at + 3]!, looks[at + 3]!);
		looks[at] = size * builds[at]!;
		looks[at + 1] = size * builds[at + 1]!;
	}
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
