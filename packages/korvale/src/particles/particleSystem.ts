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

const arrays = [
	"x",
	"y",
	"z",
	"speedX",
	"speedY",
	"speedZ",
	"age",
	"life",
	"angle",
	"spin",
	"size",
	"scaleX",
	"scaleY",
	"tint",
	"luck",
	"cell",
] as const;

/** One number of each kind for each particle, side by side: a hundred thousand are gone through in a moment. */
export type ParticleNumbers = Record<(typeof arrays)[number], Float32Array>;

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

	/** For drawing: the first `getActiveCount()` numbers of each list count. */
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
		const n = own.numbers;
		const spins = sortGradients(this._angularSpeedGradients);
		const sizes = sortGradients(this._sizeGradients);
		const [fallX, fallY, fallZ] = [this.gravity.x * seconds, this.gravity.y * seconds, this.gravity.z * seconds];
		let { count } = own;
		for (let index = 0; index < count; index++) {
			const age = n.age[index]! + seconds;
			if (age >= n.life[index]!) {
				// The last one takes the place, and is looked at next.
				count--;
				for (const name of arrays) {
					n[name][index] = n[name][count]!;
				}
				index--;
				continue;
			}
			n.age[index] = age;
			n.speedX[index]! += fallX;
			n.speedY[index]! += fallY;
			n.speedZ[index]! += fallZ;
			n.x[index]! += n.speedX[index]! * seconds;
			n.y[index]! += n.speedY[index]! * seconds;
			n.z[index]! += n.speedZ[index]! * seconds;
			n.angle[index]! += (spins ? factorAt(spins, age / n.life[index]!, n.luck[index]!) : n.spin[index]!) * seconds;
			if (sizes) {
				n.size[index] = factorAt(sizes, age / n.life[index]!, n.luck[index]!);
			}
		}
		own.count = count;
	}

	protected _emit(due: number): void {
		const own = this[inner];
		const n = own.numbers;
		const born = Math.min(due, Math.floor(this._capacity) - own.count);
		world.copyFrom(this.isLocal ? Matrix.Identity() : this._getEmitterMatrix());
		const sizes = sortGradients(this._sizeGradients);
		for (let count = 0; count < born; count++) {
			const index = own.count++;
			this.particleEmitterType.emit(place, direction);
			Vector3.TransformPoint(place, world, place);
			Vector3.TransformDirection(direction, world, direction);
			const power = between(this.minEmitPower, this.maxEmitPower);
			n.x[index] = place.x;
			n.y[index] = place.y;
			n.z[index] = place.z;
			n.speedX[index] = direction.x * power;
			n.speedY[index] = direction.y * power;
			n.speedZ[index] = direction.z * power;
			n.age[index] = 0;
			n.life[index] = Math.max(1e-3, between(this.minLifeTime, this.maxLifeTime));
			n.angle[index] = 0;
			n.spin[index] = between(this.minAngularSpeed, this.maxAngularSpeed);
			n.luck[index] = Math.random();
			n.tint[index] = Math.random();
			n.cell[index] = this.spriteRandomStartCell ? Math.random() : 0;
			n.size[index] = sizes ? factorAt(sizes, 0, n.luck[index]!) : between(this.minSize, this.maxSize);
			scale.x = scale.y = 1;
			this.onSizeAtCreation?.(scale);
			n.scaleX[index] = scale.x;
			n.scaleY[index] = scale.y;
		}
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
	return Object.fromEntries(arrays.map((name) => [name, new Float32Array(size)])) as ParticleNumbers; // one for each name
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
