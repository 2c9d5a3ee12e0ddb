import { Column, type Container, type Control, Row } from "korvale-gui";
import { registerUndoRedo } from "../../../tools/undoredo.ts";
import type { Design } from "./design.ts";

// Where controls lie and how large they are. Files say it in the controls' own words: an offset from where the alignment
// puts them, a share of the room, or as much as the content needs.

const values = ["left", "top", "width", "height"] as const;
type Placement = Pick<Control, (typeof values)[number]>;

export const readPlacement = ({ left, top, width, height }: Control): Placement => ({ left, top, width, height });

function writePlacements(list: readonly { control: Control; placement: Placement }[]): void {
	for (const { control, placement } of list) {
		Object.assign(control, placement);
	}
}

export interface Rectangle {
	left: number;
	top: number;
	width: number;
	height: number;
}

/** How much of what a control grows by lies before the place that its alignment keeps. */
const shares: Record<string, number> = { left: 0, top: 0, center: 0.5, right: 1, bottom: 1 };

/** In a line the order says where the content stands. */
export const isLine = (container: Container | null): container is Row | Column => container instanceof Row || container instanceof Column;

export const isAlongWidth = (line: Container): boolean => line instanceof Row;

/** Of the room that it is given. */
export function getRoom(control: Control, design: Design): { width: number; height: number } {
	const { parent } = control;
	if (!parent) {
		return design.gui.designSize;
	}
	return { width: parent.box.width - 2 * parent.padding, height: parent.box.height - 2 * parent.padding };
}

/** A length of the same kind that gives so many pixels. What was as large as its content is so no more. */
function resize(length: Placement["width"], pixels: number, room: number): Placement["width"] {
	const isShare = typeof length === "string" && length.trim().endsWith("%");
	return isShare && room > 0 ? `${Math.round((pixels / room) * 10_000) / 100}%` : pixels;
}

/** Moves and sizes controls as one, within the rectangle around them. `before` is what they were when the drag began. */
export class Placing {
	readonly around: Rectangle;
	private readonly before: { control: Control; placement: Placement; box: Rectangle; room: { width: number; height: number } }[];

	constructor(
		private readonly design: Design,
		controls: readonly Control[] = design.movable,
	) {
		this.before = controls.map((control) => ({
			control,
			placement: readPlacement(control),
			box: { ...control.box },
			room: getRoom(control, design),
		}));
		this.around = surround(controls.map(({ box }) => box));
	}

	/** Lets the controls fill another rectangle, each its part of it. Whole pixels, as anybody would type them. */
	fill(target: Rectangle): void {
		const { around } = this;
		for (const { control, placement, box, room } of this.before) {
			for (const [start, length, alignment] of [
				["left", "width", control.horizontalAlignment],
				["top", "height", control.verticalAlignment],
			] as const) {
				const scale = around[length] > 0 ? target[length] / around[length] : 1;
				const grown = Math.round(box[length] * scale - box[length]);
				const moved = Math.round(target[start] + (box[start] - around[start]) * scale - box[start]);
				control[length] = grown === 0 ? placement[length] : resize(placement[length], Math.round(box[length] + grown), room[length]);
				// In a line, the others move along.
				const isLined = isLine(control.parent) && isAlongWidth(control.parent) === (length === "width");
				control[start] = isLined ? placement[start] : placement[start] + moved + grown * shares[alignment]!;
			}
		}
		this.design.repaint();
	}

	moveBy(right: number, down: number): void {
		const { left, top } = this.around;
		this.fill({ ...this.around, left: left + right, top: top + down });
	}

	finish(): void {
		const changed = this.before.filter(({ control, placement }) => values.some((name) => control[name] !== placement[name]));
		if (changed.length > 0) {
			const after = changed.map(({ control }) => ({ control, placement: readPlacement(control) }));
			registerUndoRedo({
				objects: changed.map(({ control }) => control),
				undo: () => writePlacements(changed),
				redo: () => writePlacements(after),
			});
		}
	}

	cancel(): void {
		writePlacements(this.before);
		this.design.repaint();
	}
}

export function surround(boxes: readonly Rectangle[]): Rectangle {
	const left = Math.min(...boxes.map((box) => box.left));
	const top = Math.min(...boxes.map((box) => box.top));
	const right = Math.max(...boxes.map((box) => box.left + box.width));
	const bottom = Math.max(...boxes.map((box) => box.top + box.height));
	return boxes.length > 0 ? { left, top, width: right - left, height: bottom - top } : { left: 0, top: 0, width: 0, height: 0 };
}
