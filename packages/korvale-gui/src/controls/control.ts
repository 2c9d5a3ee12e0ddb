import { GetClass, type PlainRecord } from "korvale";
import type { Container } from "./container.ts";

/** Pixels, a share of what is there ("50%"), or as much as the content needs ("auto"). */
export type Length = number | string;

export interface Box {
	left: number;
	top: number;
	width: number;
	height: number;
}

export interface Size {
	width: number;
	height: number;
}

export type CanvasContext = OffscreenCanvasRenderingContext2D | CanvasRenderingContext2D;

/**
 * What a field means, so that an editor can show it: a list contains all possible values. A "size" is a number of
 * pixels that is never negative, a "share" lies between 0 and 1.
 */
export type FieldMeaning = "text" | "lines" | "color" | "length" | "size" | "offset" | "share" | "switch" | "image" | readonly string[];

function resolve(length: Length, available: number, natural: () => number): number {
	if (typeof length === "number") {
		return length;
	}
	const [, number, unit] = /^\s*(-?[\d.]+)\s*(%|px)?\s*$/.exec(length) ?? [];
	if (number === undefined) {
		return natural();
	}
	return unit === "%" ? (available * Number(number)) / 100 : Number(number);
}

/** Where a part lies within the available space: 0 at the beginning, 1 at the end. */
const shares: Record<string, number> = { left: 0, top: 0, center: 0.5, right: 1, bottom: 1 };

/** With those of the classes above. */
const fieldsByClass = new WeakMap<object, Readonly<Record<string, FieldMeaning>>>();

/** One element of a user interface. All values may be changed at any time; the next frame shows them. */
export class Control {
	/** The fields that files hold, besides those of the classes above. */
	static fields: Readonly<Record<string, FieldMeaning>> = {
		name: "text",
		isVisible: "switch",
		alpha: "share",
		width: "length",
		height: "length",
		left: "offset",
		top: "offset",
		horizontalAlignment: ["left", "center", "right"],
		verticalAlignment: ["top", "center", "bottom"],
	};

	name: string;
	isVisible = true;
	alpha = 1;
	width: Length = "auto";
	height: Length = "auto";
	/** Moves it away from where its alignment puts it, in pixels. */
	left = 0;
	top = 0;
	horizontalAlignment: "left" | "center" | "right" = "center";
	verticalAlignment: "top" | "center" | "bottom" = "center";
	/** What it lies in. */
	parent: Container | null = null;
	/** Fields of the file that this version doesn't know. They are written back unchanged. */
	private _unread: PlainRecord = {};
	/** The same for known fields with invalid values, as long as these fields aren't changed. */
	private readonly _misread = new Map<string, { stored: unknown; shown: unknown }>();
	private _box: Box = { left: 0, top: 0, width: 0, height: 0 };

	constructor(name = "") {
		this.name = name;
		const hidden = { enumerable: false };
		Object.defineProperties(this, { _box: hidden, _unread: hidden, _misread: hidden, parent: hidden });
	}

	/** Where it was drawn last. */
	get box(): Readonly<Box> {
		return this._box;
	}

	getClassName(): string {
		return "Control";
	}

	/** Size of the content within the available space; where the control's own size is fixed, that one. */
	protected measure(_context: CanvasContext, _room: Size): Size {
		return { width: 0, height: 0 };
	}

	/** Puts what the control shows into its box. */
	protected paint(_context: CanvasContext, _box: Box): void {}

	getSize(context: CanvasContext, available: Size): Size {
		const room = {
			width: resolve(this.width, available.width, () => available.width),
			height: resolve(this.height, available.height, () => available.height),
		};
		let natural: Size | undefined;
		const measure = () => (natural ??= this.measure(context, room));
		return {
			width: resolve(this.width, available.width, () => measure().width),
			height: resolve(this.height, available.height, () => measure().height),
		};
	}

	/** Draws the control at its position within the available space. */
	draw(context: CanvasContext, room: Box, size = this.getSize(context, room)): void {
		const box = {
			...size,
			left: room.left + (room.width - size.width) * (shares[this.horizontalAlignment] ?? 0.5) + this.left,
			top: room.top + (room.height - size.height) * (shares[this.verticalAlignment] ?? 0.5) + this.top,
		};
		this._box = box;
		if (!this.isVisible || this.alpha <= 0) {
			return;
		}
		context.save();
		context.globalAlpha *= Math.min(1, this.alpha);
		this.paint(context, box);
		context.restore();
	}

	/** The topmost control at a point of the view, of those that are meant: by default those that answer clicks. */
	findAt(x: number, y: number, isMeant = (control: Control) => control.answersClicks): Control | null {
		const { left, top, width, height } = this._box;
		const isInside = x >= left && y >= top && x < left + width && y < top + height;
		return this.isVisible && isInside && isMeant(this) ? this : null;
	}

	get answersClicks(): boolean {
		return false;
	}

	/** Buttons behind it can't be clicked through it. */
	get coversButtons(): boolean {
		return false;
	}

	/** Tells when something that is no value has changed, such as an image that has loaded. */
	get version(): number {
		return 0;
	}

	/** This control and all below it. */
	*walk(): Iterable<Control> {
		yield this;
	}

	/** The fields that files hold, by name, with what each means. */
	getFields(): Readonly<Record<string, FieldMeaning>> {
		let fields = fieldsByClass.get(this.constructor);
		if (!fields) {
			fields = {};
			for (let type = this.constructor as typeof Control; type.fields; type = Object.getPrototypeOf(type)) {
				fields = { ...(Object.hasOwn(type, "fields") && type.fields), ...fields };
			}
			fieldsByClass.set(this.constructor, fields);
		}
		return fields;
	}

	/** Adds everything on which its picture depends. A game asks in each frame. */
	listShown(values: unknown[]): void {
		values.push(this, this.version);
		for (const name in this.getFields()) {
			values.push((this as PlainRecord)[name]);
		}
	}

	serialize(): PlainRecord {
		const record: PlainRecord = { className: this.getClassName() };
		for (const name of Object.keys(this.getFields())) {
			const value = (this as PlainRecord)[name];
			const misread = this._misread.get(name);
			record[name] = misread && misread.shown === value ? misread.stored : value;
		}
		return { ...record, ...this._unread };
	}

	/** Takes over what a record holds. Values of another type than the present ones are only kept for the file. */
	protected read(record: PlainRecord): void {
		const fields = this.getFields();
		const isUnread = (name: string) => !Object.hasOwn(fields, name) && name !== "className" && name !== "children";
		this._unread = Object.fromEntries(Object.entries(record).filter(([name]) => isUnread(name)));
		for (const [name, meaning] of Object.entries(fields)) {
			const present = (this as PlainRecord)[name];
			const value = record[name];
			if (typeof value === typeof present || (meaning === "length" && ["number", "string"].includes(typeof value))) {
				(this as PlainRecord)[name] = value;
			} else if (value !== undefined) {
				this._misread.set(name, { stored: value, shown: present });
			}
		}
	}

	/** Makes the control that a record names, through the registry, so that plug-ins can bring classes of their own. */
	static Parse(record: PlainRecord): Control {
		const type = GetClass(`KORVALE.GUI.${record?.className}`);
		if (typeof type !== "function") {
			throw new Error(`there is no control "${record?.className}"`);
		}
		const control = new (type as new (name?: string) => Control)(record.name);
		control.read(record);
		return control;
	}

	dispose(): void {
		this.parent?.remove(this);
	}
}
