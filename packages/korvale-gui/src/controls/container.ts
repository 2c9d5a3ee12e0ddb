import { type PlainRecord, RegisterClass } from "korvale";
import { type Box, type CanvasContext, Control, type Size } from "./control.ts";

/** A surface on which other controls lie, each at the position that its own alignment gives. */
export class Container extends Control {
	static override fields: typeof Control.fields = {
		background: "color",
		borderColor: "color",
		borderWidth: "size",
		cornerRadius: "size",
		padding: "size",
	};

	/** Any colour of a style sheet; empty for none. */
	background = "";
	borderColor = "";
	borderWidth = 1;
	cornerRadius = 0;
	/** Between the edge and the content. */
	padding = 0;
	readonly children: Control[] = [];

	override getClassName(): string {
		return "Container";
	}

	/** Before the child that is at `index` now; without it, on top of all. Takes it out of where it was. */
	add<T extends Control>(child: T, index = this.children.length): T {
		child.parent?.remove(child);
		this.children.splice(index, 0, child);
		child.parent = this;
		return child;
	}

	remove(child: Control): void {
		const index = this.children.indexOf(child);
		if (index >= 0) {
			this.children.splice(index, 1);
			child.parent = null;
		}
	}

	protected get shownChildren(): Control[] {
		return this.children.filter(({ isVisible }) => isVisible);
	}

	protected getInside({ left, top, width, height }: Box): Box {
		const { padding } = this;
		return { left: left + padding, top: top + padding, width: Math.max(0, width - 2 * padding), height: Math.max(0, height - 2 * padding) };
	}

	/** A coloured panel with buttons of its own, such as a dialog. Badges and frames let taps through. */
	override get coversButtons(): boolean {
		return this.background !== "" && [...this.walk()].some(({ answersClicks }) => answersClicks);
	}

	protected override measure(context: CanvasContext, room: Size): Size {
		const inside = this.getInside({ left: 0, top: 0, ...room });
		const sizes = this.shownChildren.map((child) => child.getSize(context, inside));
		return {
			width: Math.max(0, ...sizes.map(({ width }) => width)) + 2 * this.padding,
			height: Math.max(0, ...sizes.map(({ height }) => height)) + 2 * this.padding,
		};
	}

	protected override paint(context: CanvasContext, box: Box): void {
		const hasBorder = this.borderColor && this.borderWidth > 0;
		if (this.background || hasBorder) {
			const inset = hasBorder ? this.borderWidth / 2 : 0;
			context.beginPath();
			context.roundRect(box.left + inset, box.top + inset, box.width - 2 * inset, box.height - 2 * inset, this.cornerRadius);
			if (this.background) {
				context.fillStyle = this.background;
				context.fill();
			}
			if (hasBorder) {
				context.strokeStyle = this.borderColor;
				context.lineWidth = this.borderWidth;
				context.stroke();
			}
		}
		this.paintChildren(context, this.getInside(box));
	}

	protected paintChildren(context: CanvasContext, inside: Box): void {
		for (const child of this.children) {
			child.draw(context, inside);
		}
	}

	override findAt(x: number, y: number, isMeant?: (control: Control) => boolean): Control | null {
		for (const child of this.isVisible ? this.children.toReversed() : []) {
			const found = child.findAt(x, y, isMeant);
			if (found) {
				return found;
			}
		}
		return super.findAt(x, y, isMeant);
	}

	override *walk(): Iterable<Control> {
		yield this;
		for (const child of this.children) {
			yield* child.walk();
		}
	}

	override listShown(values: unknown[]): void {
		super.listShown(values);
		values.push(this.children.length);
		for (const child of this.children) {
			child.listShown(values);
		}
	}

	override serialize(): PlainRecord {
		return { ...super.serialize(), children: this.children.map((child) => child.serialize()) };
	}

	protected override read(record: PlainRecord): void {
		super.read(record);
		for (const child of Array.isArray(record.children) ? record.children : []) {
			this.add(Control.Parse(child));
		}
	}

	override dispose(): void {
		for (const child of this.children.slice()) {
			child.dispose();
		}
		super.dispose();
	}
}

/** Controls one behind the other. */
abstract class Line extends Container {
	static override fields: typeof Control.fields = { gap: "size" };

	gap = 0;

	protected abstract readonly along: "width" | "height";

	protected override measure(context: CanvasContext, room: Size): Size {
		const size = super.measure(context, room);
		size[this.along] = this._getLength(context, this.getInside({ left: 0, top: 0, ...room })) + 2 * this.padding;
		return size;
	}

	private _getLength(context: CanvasContext, inside: Size): number {
		const lengths = this.shownChildren.map((child) => child.getSize(context, inside)[this.along]);
		return lengths.reduce((sum, length) => sum + length, this.gap * Math.max(0, lengths.length - 1));
	}

	protected override paintChildren(context: CanvasContext, inside: Box): void {
		const start = this.along === "width" ? "left" : "top";
		// The row as a whole lies in the middle of a container that is longer.
		let at = inside[start] + Math.max(0, inside[this.along] - this._getLength(context, inside)) / 2;
		for (const child of this.shownChildren) {
			// A share is one of the whole line, not of the space that the child gets in it.
			const size = child.getSize(context, inside);
			child.draw(context, { ...inside, [start]: at, [this.along]: size[this.along] }, size);
			at += size[this.along] + this.gap;
		}
	}
}

/** Its content stands side by side. */
export class Row extends Line {
	protected override readonly along = "width";

	override getClassName(): string {
		return "Row";
	}
}

/** Its content stands one below the other. */
export class Column extends Line {
	protected override readonly along = "height";

	override getClassName(): string {
		return "Column";
	}
}

RegisterClass("KORVALE.GUI.Container", Container);
RegisterClass("KORVALE.GUI.Row", Row);
RegisterClass("KORVALE.GUI.Column", Column);
