import { readNumber } from "./expression.ts";
import type { EditedValue, ValueConversion } from "./value.ts";
import { ValueEdit } from "./value-edit.ts";

export interface NumberOptions extends EditedValue {
	/** Change for each pixel of a drag and each press of an arrow key, in shown units. */
	step?: number;
	/** Bounds, in stored units. */
	min?: number;
	max?: number;
	/** Stored in radians, shown in degrees. */
	asDegrees?: boolean;
	/** Another unit or rounding; the bounds stay in stored units. */
	convert?: ValueConversion;
	/** What holds while the object has no value of its own; 0 when absent. */
	fallback?: number;
	/** For texts that say more than a number, such as one with a unit: what they do once they are committed. */
	readMore?: (text: string) => (() => void) | undefined;
	onChange?: (value: number) => void;
	onFinishChange?: (value: number, oldValue: number) => void;
}

const degreesPerRadian = 180 / Math.PI;
const inDegrees: ValueConversion = {
	show: (radians: number) => radians * degreesPerRadian,
	store: (degrees: number) => degrees / degreesPerRadian,
};

/** Adding decimal fractions leaves ends such as 0.30000000000000004, which nobody typed or dragged. */
const withoutNoise = (value: number) => Number(value.toPrecision(12));
/** What that may change, as a part of the value. */
const minChange = 1e-11;

/**
 * The editing of one number, without the screen. `text` is what the input shows. Every accepted change goes into the
 * object at once; a commit makes one undo entry of all that came since the last one.
 */
export class NumberEdit {
	text = "";
	/** What is typed was refused. */
	isWarned = false;

	private readonly _edit: ValueEdit<number>;
	/** The text at the last commit. */
	private _committed = "";
	/** A text that was rounded for display, and the stored value that it stands for. */
	private _exact = { text: "", value: 0 };
	/** `current` is the shown value, before it is rounded. */
	private _drag: { current: number; rate: number; textBefore: string } | undefined;

	constructor(private _options: NumberOptions) {
		this._edit = new ValueEdit(
			_options,
			(held) => Number(held ?? this._options.fallback ?? 0),
			(value) => this._options.onChange?.(value),
		);
		this.read();
	}

	/** The options of the next display. Another object or property is read; the same keeps what is being typed. */
	adopt(options: NumberOptions): void {
		const { object, property, step } = this._options;
		const isSame = object === options.object && property === options.property && step === options.step;
		this._options = this._edit.edited = options;
		// Some owners answer each change with a new record of the same values.
		const isEditing = this._drag !== undefined || (this.isEdited && !this.isWarned);
		const { isCurrent } = this._edit;
		if (isSame ? !(isEditing || this.isWarned || isCurrent) : !(isEditing && isCurrent)) {
			this.read();
		}
	}

	/** Takes the value as it is now in the object. */
	read(): void {
		this._edit.begin();
		const { value } = this._edit;
		this.isWarned = false;
		this._show(value, this._formatStored(value));
		this._committed = this.text;
	}

	type(text: string): void {
		this.text = text;
		const value = this._readText();
		if (Number.isNaN(value)) {
			return;
		}
		this.isWarned = value !== this._clamp(value);
		if (!this.isWarned) {
			this._edit.write(value);
		}
	}

	/** What a drag does, by the keyboard. */
	stepBy(steps: number): void {
		const shown = withoutNoise(this._toShown(this._readText() || 0) + steps * (this._options.step ?? 0.01));
		const value = this._clamp(this._toStored(shown));
		this.isWarned = false;
		this.text = this._formatStored(value);
		this._edit.write(value);
	}

	/** The user leaves the input. A drag ends by itself. */
	commit(): void {
		if (!this.isEdited || this._drag) {
			return;
		}
		const doMore = this._options.readMore?.(this.text);
		if (doMore) {
			// The number in it was written while it was typed.
			this._edit.cancel();
			doMore();
			this.read();
			return;
		}
		const value = this._readText();
		if (value === this._clamp(value)) {
			this._finish();
			return;
		}
		// Its first digits may have been accepted while it was typed: nothing of a refused text stays in the object.
		this._edit.cancel();
		this.isWarned = this.text.trim() !== "";
		if (!this.isWarned) {
			this.text = this._committed;
		}
	}

	/** Forgets what came since the last commit. */
	cancel(): void {
		this.text = this._committed;
		this.isWarned = false;
		this._edit.cancel();
	}

	startDrag(isFast: boolean): void {
		// Not the number that the text begins with: it may be an expression, or others may have changed the value since.
		this._edit.begin();
		this._drag = { current: this._toShown(this._clamp(this._edit.value)), rate: isFast ? 10 : 1, textBefore: this.text };
	}

	dragBy(pixels: number): void {
		const drag = this._drag!;
		const moved = withoutNoise(drag.current + pixels * (this._options.step ?? 0.01) * drag.rate);
		const value = this._clamp(this._toStored(moved));
		// At a bound it turns round at once, without pixels to make up for.
		drag.current = value === this._toStored(moved) ? moved : this._toShown(value);
		this.isWarned = false;
		this._show(value, drag.current.toFixed(this._decimals));
		this._edit.write(value);
	}

	finishDrag(): void {
		const { value, before } = this._edit;
		if (Math.abs(value - before.value) <= Math.abs(before.value) * minChange) {
			// Back at its start, but for noise.
			this.cancelDrag();
			return;
		}
		this._drag = undefined;
		this._finish();
	}

	cancelDrag(): void {
		this.text = this._drag!.textBefore;
		this._drag = undefined;
		this._edit.cancel();
	}

	/** Something was typed since the last commit. */
	get isEdited(): boolean {
		return this.text !== this._committed;
	}

	/** How far the value is between its bounds, in percent; nothing without both. */
	get filled(): number | undefined {
		const { min = Number.NEGATIVE_INFINITY, max = Number.POSITIVE_INFINITY } = this._options;
		if (!Number.isFinite(max - min) || this.isWarned) {
			return undefined;
		}
		return Math.round(Math.min(1, Math.max(0, (this._edit.value - min) / (max - min))) * 100);
	}

	/** What is accepted, in shown units, for those whose number was refused. */
	get allowed(): string {
		const { min = Number.NEGATIVE_INFINITY, max = Number.POSITIVE_INFINITY } = this._options;
		const [lower, upper] = [min, max].map((bound) => String(withoutNoise(this._toShown(bound))));
		if (min === Number.NEGATIVE_INFINITY) {
			return max === Number.POSITIVE_INFINITY ? "A number, such as 1.5 or 1/3" : `${upper} or less`;
		}
		return max === Number.POSITIVE_INFINITY ? `${lower} or more` : `${lower} to ${upper}`;
	}

	/** The stored value that the text stands for, NaN for none. */
	private _readText(): number {
		return this.text === this._exact.text ? this._exact.value : this._toStored(readNumber(this.text));
	}

	private get _decimals(): number {
		const decimals = String(this._options.step ?? "").split(".")[1];
		return decimals ? decimals.length : 2;
	}

	private _show(value: number, text: string) {
		this.text = text;
		this._exact = { text, value };
	}

	private _finish() {
		const { value, before } = this._edit;
		this._committed = this.text;
		this._edit.commit();
		this._options.onFinishChange?.(value, before.value);
	}

	private _clamp(value: number): number {
		const { min = Number.NEGATIVE_INFINITY, max = Number.POSITIVE_INFINITY } = this._options;
		return Math.min(max, Math.max(min, value));
	}

	private get _conversion(): ValueConversion | undefined {
		return this._options.asDegrees ? inDegrees : this._options.convert;
	}

	private _toStored(shown: number): number {
		return this._conversion ? Number(this._conversion.store(shown as never)) : shown; // conversions of number fields take numbers
	}

	private _toShown(stored: number): number {
		return this._conversion ? Number(this._conversion.show(stored as never)) : stored;
	}

	/** The shortest text that gives the stored value back: 30° stay "30", though radians can't hold them exactly. */
	private _formatStored(value: number): string {
		const shown = this._toShown(value);
		const short = Number(shown.toPrecision(15));
		return String(this._toStored(short) === value ? short : shown);
	}
}
