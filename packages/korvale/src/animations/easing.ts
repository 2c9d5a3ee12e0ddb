/** Easing functions change the interpolation between two keys. One object can be used by many animations. */
export class EasingFunction {
	static readonly EASINGMODE_EASEIN = 0;
	static readonly EASINGMODE_EASEOUT = 1;
	static readonly EASINGMODE_EASEINOUT = 2;

	/**
	 * serializeEasing takes this field out by its name, so the two must be renamed together.
	 */
	private _easingMode: number = EasingFunction.EASINGMODE_EASEIN;

	getClassName(): string {
		return "EasingFunction";
	}

	setEasingMode(mode: number): void {
		this._easingMode = mode;
	}

	getEasingMode(): number {
		return this._easingMode;
	}

	/** The curve for "in", from 0 at 0 to 1 at 1. */
	protected easeIn(gradient: number): number {
		return gradient;
	}

	/**
	 * Derives all modes from easeIn, so a subclass only supplies that curve. "Out" is the curve
	 * turned by half a turn, and "in and out" joins a half-size copy of each. With QuadraticEase
	 * at 0.25, "in" gives 0.0625, "out" 1 - 0.75² = 0.4375, and "in and out" 0.5² / 2 = 0.125.
	 */
	ease(gradient: number): number {
		switch (this._easingMode) {
			case EasingFunction.EASINGMODE_EASEIN:
				return this.easeIn(gradient);
			case EasingFunction.EASINGMODE_EASEOUT:
				return 1 - this.easeIn(1 - gradient);
			default:
				return gradient < 0.5 ? this.easeIn(gradient * 2) / 2 : 1 - this.easeIn((1 - gradient) * 2) / 2;
		}
	}
}

export class QuadraticEase extends EasingFunction {
	override getClassName(): string {
		return "QuadraticEase";
	}

	protected override easeIn(gradient: number): number {
		return gradient ** 2;
	}
}

export class CubicEase extends EasingFunction {
	override getClassName(): string {
		return "CubicEase";
	}

	protected override easeIn(gradient: number): number {
		return gradient ** 3;
	}
}

export class SineEase extends EasingFunction {
	override getClassName(): string {
		return "SineEase";
	}

	protected override easeIn(gradient: number): number {
		return 1 - Math.cos((gradient * Math.PI) / 2);
	}
}

export class CircleEase extends EasingFunction {
	override getClassName(): string {
		return "CircleEase";
	}

	protected override easeIn(gradient: number): number {
		// Above 1 the root would be that of a negative number, and the result NaN, hence the
		// limit.
		return 1 - Math.sqrt(1 - Math.min(1, gradient) ** 2);
	}
}

export class ExponentialEase extends EasingFunction {
	constructor(public exponent = 2) {
		super();
	}

	override getClassName(): string {
		return "ExponentialEase";
	}

	protected override easeIn(gradient: number): number {
		// An exponent of 0 would divide 0 by 0. The curve approaches a straight line there, so the
		// gradient itself is returned.
		return this.exponent === 0 ? gradient : Math.expm1(this.exponent * gradient) / Math.expm1(this.exponent);
	}
}

export class BackEase extends EasingFunction {
	constructor(public amplitude = 1) {
		super();
	}

	override getClassName(): string {
		return "BackEase";
	}

	protected override easeIn(gradient: number): number {
		// The sine is 0 at both ends, so the amplitude only shapes what lies between. With 1, the
		// value at 0.5 is 0.125 - 0.5 = -0.375, below the start.
		return gradient ** 3 - gradient * this.amplitude * Math.sin(Math.PI * gradient);
	}
}

export class BounceEase extends EasingFunction {
	override getClassName(): string {
		return "BounceEase";
	}

	/** Like a ball that falls, and bounces three times to a quarter of the previous height. */
	protected override easeIn(gradient: number): number {
		const rest = 1 - gradient;
		// The first row whose end isn't exceeded wins, so the ends must ascend. At gradient 0.5,
		// rest is 0.5 and the second row gives 1 - (0.015625 + 0.75) = 0.234375.
		for (const [end, middle, floor] of [
			[1 / 2.75, 0, 0],
			[2 / 2.75, 1.5 / 2.75, 0.75],
			[2.5 / 2.75, 2.25 / 2.75, 0.9375],
			[1, 2.625 / 2.75, 0.984375],
		] as const) {
			if (rest <= end) {
				return 1 - (7.5625 * (rest - middle) ** 2 + floor);
			}
		}
		return 0;
	}
}

export class ElasticEase extends EasingFunction {
	constructor(
		public oscillations = 3,
		public springiness = 3,
	) {
		super();
	}

	override getClassName(): string {
		return "ElasticEase";
	}

	protected override easeIn(gradient: number): number {
		const swing = this.springiness === 0 ? gradient : Math.expm1(this.springiness * gradient) / Math.expm1(this.springiness);
		// At 1, a whole number of oscillations leaves a quarter turn, whose sine is 1, so the
		// curve ends at 1.
		return swing * Math.sin((Math.PI * 2 * this.oscillations + Math.PI / 2) * gradient);
	}
}

/**
 * The keys must equal what getClassName returns, as parseEasing looks up the saved type here.
 */
const types = { QuadraticEase, CubicEase, SineEase, CircleEase, ExponentialEase, BackEase, BounceEase, ElasticEase };

/**
 * Only parameters listed here are read back by parseEasing.
 */
const valueNames = ["exponent", "amplitude", "oscillations", "springiness"] as const;

type EasingRecord = { type: string; mode: number } & Partial<Record<(typeof valueNames)[number], number>>;

export function serializeEasing(easing: EasingFunction): EasingRecord {
	const { _easingMode, ...values } = easing as unknown as Record<string, number>; // all other keys are plain values of the subclass
	return { type: easing.getClassName(), mode: easing.getEasingMode(), ...values };
}

export function parseEasing(record: EasingRecord): EasingFunction | null {
	// A file may contain any name, even "constructor".
	if (!Object.hasOwn(types, record.type)) {
		return null;
	}
	const easing: EasingFunction & Partial<EasingRecord> = new types[record.type as keyof typeof types]();
	for (const name of valueNames) {
		// Skips parameters that this class doesn't have, which serializeEasing would otherwise
		// write out later.
		if (name in easing) {
			// A missing value keeps the constructor's default, while a saved 0 is used.
			easing[name] = record[name] ?? easing[name];
		}
	}
	easing.setEasingMode(record.mode);
	return easing;
}
