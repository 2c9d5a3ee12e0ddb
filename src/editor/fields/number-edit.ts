import { readNumber } from "./expression.ts";
import { type EditedValue, readValue, recordEdit, type ValueConversion, writeValue } from "./value.ts";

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
const smallestChange = 1e-11;

/** A number of the object. Where there is none yet, `held` says what is in its place: undo must not leave a 0 there. */
interface Stored {
	value: number;
	held: unknown;
	text: string;
}

/**
 * The editing of one number, without the screen. `text` is what the input shows. Every accepted change goes into the
 * object at once; a commit makes one undo entry of all that came since the last one.
 */
export class NumberEdit {
	text = "";
	/** What is typed was refused. */
	isWarned = false;

	/** Stored value and text at the last commit. */
	private committed: Stored = { value: 0, held: 0, text: "" };
	/** The last value that went into the object. */
	private written = 0;
	/** A text that was rounded for display, and the stored value that it stands for. */
	private exact = { text: "", value: 0 };
	/** `current` is the shown value, before it is rounded. */
	private drag: { current: number; rate: number; before: Stored } | undefined;

	constructor(private options: NumberOptions) {
		this.read();
	}

	/** The options of the next display. Another object or property is read; the same keeps what is being typed. */
	adopt(options: NumberOptions): void {
		const { object, property, step } = this.options;
		const isSame = object === options.object && property === options.property && step === options.step;
		this.options = options;
		// Some owners answer each change with a new record of the same values.
		const isEditing = this.drag !== undefined || (this.isEdited && !this.isWarned);
		const isKnown = this.readStored() === this.written;
		if (isSame ? !(isEditing || this.isWarned || isKnown) : !(isEditing && isKnown)) {
			this.read();
		}
	}

	/** Takes the value as it is now in the object. */
	read(): void {
		const value = this.readStored();
		this.isWarned = false;
		this.written = value;
		this.show(value, this.formatStored(value));
		this.committed = this.readHeld();
	}

	type(text: string): void {
		this.text = text;
		const value = this.readText();
		if (Number.isNaN(value)) {
			return;
		}
		this.isWarned = value !== this.clamp(value);
		if (!this.isWarned) {
			this.write(value);
		}
	}

	/** The keyboard's way to drag. */
	stepBy(steps: number): void {
		const shown = withoutNoise(this.toShown(this.readText() || 0) + steps * (this.options.step ?? 0.01));
		const value = this.clamp(this.toStored(shown));
		this.isWarned = false;
		this.text = this.formatStored(value);
		this.write(value);
	}

	/** The user leaves the input. A drag ends by itself. */
	commit(): void {
		if (!this.isEdited || this.drag) {
			return;
		}
		const doMore = this.options.readMore?.(this.text);
		if (doMore) {
			// The number in it was written while it was typed.
			this.restore(this.committed);
			doMore();
			this.read();
			return;
		}
		const value = this.readText();
		if (value === this.clamp(value)) {
			this.finish(value, this.committed);
			return;
		}
		// Its first digits may have been accepted while it was typed: nothing of a refused text stays in the object.
		this.restore(this.committed);
		this.isWarned = this.text.trim() !== "";
		if (!this.isWarned) {
			this.text = this.committed.text;
		}
	}

	/** Forgets what came since the last commit. */
	cancel(): void {
		this.text = this.committed.text;
		this.isWarned = false;
		this.restore(this.committed);
	}

	startDrag(isFast: boolean): void {
		// Not the number that the text begins with: it may be an expression, or others may have changed the value since.
		const value = this.readStored();
		this.drag = { current: this.toShown(this.clamp(value)), rate: isFast ? 10 : 1, before: this.readHeld() };
	}

	dragBy(pixels: number): void {
		const drag = this.drag!;
		const moved = withoutNoise(drag.current + pixels * (this.options.step ?? 0.01) * drag.rate);
		const value = this.clamp(this.toStored(moved));
		// At a bound it turns round at once, without a way to make up for.
		drag.current = value === this.toStored(moved) ? moved : this.toShown(value);
		this.isWarned = false;
		this.show(value, drag.current.toFixed(this.decimals));
		this.write(value);
	}

	finishDrag(): void {
		const { before } = this.drag!;
		if (Math.abs(this.written - before.value) <= Math.abs(before.value) * smallestChange) {
			// Back at its start, but for noise.
			this.cancelDrag();
			return;
		}
		this.drag = undefined;
		// The value that the object had, not the number that the text began with: undo brings back what was there.
		this.finish(this.written, before);
	}

	cancelDrag(): void {
		const { before } = this.drag!;
		this.drag = undefined;
		this.text = before.text;
		this.restore(before);
	}

	/** Something was typed since the last commit. */
	get isEdited(): boolean {
		return this.text !== this.committed.text;
	}

	/** How far the value is between its bounds, in percent; nothing without both. */
	get filled(): number | undefined {
		const { min = Number.NEGATIVE_INFINITY, max = Number.POSITIVE_INFINITY } = this.options;
		if (!Number.isFinite(max - min) || this.isWarned) {
			return undefined;
		}
		return Math.round(Math.min(1, Math.max(0, (this.written - min) / (max - min))) * 100);
	}

	/** What is accepted, in shown units, for those whose number was refused. */
	get allowed(): string {
		const { min = Number.NEGATIVE_INFINITY, max = Number.POSITIVE_INFINITY } = this.options;
		const [least, most] = [min, max].map((bound) => String(withoutNoise(this.toShown(bound))));
		if (min === Number.NEGATIVE_INFINITY) {
			return max === Number.POSITIVE_INFINITY ? "A number, such as 1.5 or 1/3" : `${most} or less`;
		}
		return max === Number.POSITIVE_INFINITY ? `${least} or more` : `${least} to ${most}`;
	}

	/** The stored value that the text stands for, NaN for none. */
	private readText(): number {
		return this.text === this.exact.text ? this.exact.value : this.toStored(readNumber(this.text));
	}

	private readStored(): number {
		return Number(readValue(this.options) ?? this.options.fallback ?? 0);
	}

	private readHeld(): Stored {
		return { value: this.readStored(), held: readValue(this.options), text: this.text };
	}

	private get decimals(): number {
		const decimals = String(this.options.step ?? "").split(".")[1];
		return decimals ? decimals.length : 2;
	}

	private show(value: number, text: string) {
		this.text = text;
		this.exact = { text, value };
	}

	private write(value: number, held: unknown = value) {
		this.written = value;
		writeValue(this.options, held);
		this.options.onChange?.(value);
	}

	private restore({ value, held }: Stored) {
		if (value !== this.written) {
			this.write(value, held);
		}
	}

	private finish(value: number, before: Stored) {
		this.committed = { value, held: value, text: this.text };
		if (value !== before.value) {
			recordEdit(this.options, before.held, value);
		}
		this.options.onFinishChange?.(value, before.value);
	}

	private clamp(value: number): number {
		const { min = Number.NEGATIVE_INFINITY, max = Number.POSITIVE_INFINITY } = this.options;
		return Math.min(max, Math.max(min, value));
	}

	private get conversion(): ValueConversion | undefined {
		return this.options.asDegrees ? inDegrees : this.options.convert;
	}

	private toStored(shown: number): number {
		return this.conversion ? Number(this.conversion.store(shown as never)) : shown; // conversions of number fields take numbers
	}

	private toShown(stored: number): number {
		return this.conversion ? Number(this.conversion.show(stored as never)) : stored;
	}

	/** The shortest text that gives the stored value back: 30° stay "30", though radians can't hold them exactly. */
	private formatStored(value: number): string {
		const shown = this.toShown(value);
		const short = Number(shown.toPrecision(15));
		return String(this.toStored(short) === value ? short : shown);
	}
}
