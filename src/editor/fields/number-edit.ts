import { isExpression, readNumber } from "./expression.ts";
import type { EditedValue, ValueConversion } from "./value.ts";
import { ValueEdit } from "./value-edit.ts";

export interface NumberOptions extends EditedValue {
	/** The change for each pixel of a drag or press of an arrow key, in displayed units. */
	step?: number;
	/** Bounds, in stored units. */
	min?: number;
	max?: number;
	/** Stored in radians, displayed in degrees. */
	asDegrees?: boolean;
	/** Converts to another unit or rounding; the bounds stay in stored units. */
	convert?: ValueConversion;
	/** The value that applies while the object has none of its own; 0 when absent. */
	fallback?: number;
	/** For texts with more than a number, such as a unit: what to do when they are committed. */
	readMore?: (text: string) => (() => void) | undefined;
	onChange?: (value: number) => void;
	onFinishChange?: (value: number, oldValue: number) => void;
}

const degreesPerRadian = 180 / Math.PI;
const inDegrees: ValueConversion = {
	show: (radians: number) => radians * degreesPerRadian,
	store: (degrees: number) => degrees / degreesPerRadian,
};

/** Adding decimal fractions gives results such as 0.30000000000000004, which nobody typed or dragged. */
const withoutNoise = (value: number) => Number(value.toPrecision(12));
/** The largest change by that rounding, relative to the value. */
const minChange = 1e-11;

/**
 * The logic of editing a number, without any user interface. `text` is what the input displays. Every accepted change is written
 * to the object at once; a commit records one undo step for all changes since the last one.
 */
export class NumberEdit {
	text = "";
	/** The typed text was rejected. */
	isWarned = false;

	private readonly _edit: ValueEdit<number>;
	/** The text at the last commit. */
	private _committed = "";
	/** A text that was rounded for display, and the exact value that it represents. */
	private _exact = { text: "", value: 0 };
	/** `current` is the displayed value before rounding. */
	private _drag: { current: number; rate: number; textBefore: string } | undefined;

	constructor(private _options: NumberOptions) {
		this._edit = new ValueEdit(
			_options,
			(held) => Number(held ?? this._options.fallback ?? 0),
			(value) => this._options.onChange?.(value),
		);
		this.read();
	}

	/**
	 * Takes the options of the next render. If the object or property has changed, the value is read again; otherwise the text
	 * being typed stays.
	 */
	adopt(options: NumberOptions): void {
		const { object, property, step } = this._options;
		const isSame = object === options.object && property === options.property && step === options.step;
		this._options = this._edit.edited = options;
		// Some owners replace the edited record at each change by another one with the same values.
		const isEditing = this._drag !== undefined || (this.isEdited && !this.isWarned);
		const { isCurrent } = this._edit;
		if (isSame ? !(isEditing || this.isWarned || isCurrent) : !(isEditing && isCurrent)) {
			this.read();
		}
	}

	/** Reads the present value of the object. */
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

	/** Does by the keyboard what a drag does. */
	stepBy(steps: number): void {
		const shown = withoutNoise(this._toShown(this._readText() || 0) + steps * (this._options.step ?? 0.01));
		const value = this._clamp(this._toStored(shown));
		this.isWarned = false;
		this._show(value, this._formatStored(value));
		this._edit.write(value);
	}

	/** The user leaves the input. Drags end separately. */
	commit(): void {
		if (!this.isEdited || this._drag) {
			return;
		}
		const doMore = this._options.readMore?.(this.text);
		if (doMore) {
			// Already written while it was typed.
			this._edit.cancel();
			doMore();
			this.read();
			return;
		}
		const value = this._readText();
		if (value === this._clamp(value)) {
			if (!isExpression(this.text)) {
				this._show(value, this._formatStored(value)); // of "1 500", only the 1 counts
			}
			this._finish();
			return;
		}
		// While the text was typed, its first digits may have been accepted. If the whole text is rejected, they are reverted.
		this._edit.cancel();
		this.isWarned = this.text.trim() !== "";
		if (!this.isWarned) {
			this.text = this._committed;
		}
	}

	/** Reverts all changes since the last commit. */
	cancel(): void {
		this.text = this._committed;
		this.isWarned = false;
		this._edit.cancel();
	}

	startDrag(isFast: boolean): void {
		// Not parsed from the text: that may be an expression, or the value may have been changed elsewhere.
		this._edit.begin();
		this._drag = { current: this._toShown(this._clamp(this._edit.value || 0)), rate: isFast ? 10 : 1, textBefore: this.text };
	}

	dragBy(pixels: number): void {
		const drag = this._drag!;
		const moved = withoutNoise(drag.current + pixels * (this._options.step ?? 0.01) * drag.rate);
		const value = this._clamp(this._toStored(moved));
		// Beyond a bound, the pointer's distance isn't accumulated: when the drag turns back, the value follows at once.
		drag.current = value === this._toStored(moved) ? moved : this._toShown(value);
		this.isWarned = false;
		this._show(value, drag.current.toFixed(this._decimals));
		this._edit.write(value);
	}

	finishDrag(): void {
		const { value, before } = this._edit;
		if (Math.abs(value - before.value) <= Math.abs(before.value) * minChange) {
			// Back at its start, except for rounding.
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

	/** The position of the value between its bounds, in percent; undefined unless there are both. */
	get filled(): number | undefined {
		const { min = Number.NEGATIVE_INFINITY, max = Number.POSITIVE_INFINITY } = this._options;
		if (!Number.isFinite(max - min + this._edit.value) || this.isWarned) {
			return undefined;
		}
		return Math.round(Math.min(1, Math.max(0, (this._edit.value - min) / (max - min))) * 100);
	}

	/** The accepted range in displayed units, to explain why a number was rejected. */
	get allowed(): string {
		const { min = Number.NEGATIVE_INFINITY, max = Number.POSITIVE_INFINITY } = this._options;
		const [lower, upper] = [min, max].map((bound) => String(withoutNoise(this._toShown(bound))));
		if (min === Number.NEGATIVE_INFINITY) {
			return max === Number.POSITIVE_INFINITY ? "A number, such as 1.5 or 1/3" : `${upper} or less`;
		}
		return max === Number.POSITIVE_INFINITY ? `${lower} or more` : `${lower} to ${upper}`;
	}

	/** The stored value that the text represents, or NaN. */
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

	/**
	 * The shortest text that converts back to the stored value. Radians can't represent 90° exactly, and files or quaternions add
	 * errors of their own: angles are therefore rounded.
	 */
	private _formatStored(value: number): string {
		if (Number.isNaN(value)) {
			return ""; // it isn't known before somebody sets it
		}
		const shown = this._toShown(value);
		if (this._options.asDegrees) {
			return String(withoutNoise(shown));
		}
		const short = Number(shown.toPrecision(15));
		return String(this._toStored(short) === value ? short : shown);
	}
}
