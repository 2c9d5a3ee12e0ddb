import { Column, type Container, type Control, Row } from "korvale-gui";
import { registerUndoRedo } from "../../../tools/undoredo.ts";
import type { Design } from "./design.ts";

// Converts between the positions of controls in pixels and the values in their files: an offset from where the alignment puts
// them, and a size in pixels, as a percentage of the available space, or fitted to the content.

const values = ["left", "top", "width", "height"] as const;
type Placement = Pick<Control, (typeof values)[number]>;

const readPlacement = ({ left, top, width, height }: Control): Placement => ({ left, top, width, height });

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

/** How much of a control's growth is on the side before the point that its alignment keeps in place. */
const shares: Record<string, number> = { left: 0, top: 0, center: 0.5, right: 1, bottom: 1 };

/** In a row or column, the position follows from the order. */
export const isLine = (container: Container | null): container is Row | Column => container instanceof Row || container instanceof Column;

export const isAlongWidth = (line: Container): boolean => line instanceof Row;

/** The space inside a container. */
const getInside = ({ box, padding }: Container): Rectangle => ({
	left: box.left + padding,
	top: box.top + padding,
	width: box.width - 2 * padding,
	height: box.height - 2 * padding,
});

/**
 * After a change of its container or alignment, a control stays where it was drawn. An offset of 0 stays 0, so that an alignment
 * still moves the control to that edge.
 */
export function keepPlace(control: Control, design: Design): void {
	const { box, parent } = control;
	const room = parent ? getInside(parent) : { left: 0, top: 0, ...design.gui.designSize };
	for (const [start, length, alignment] of getAxes(control)) {
		if (control[start] !== 0) {
			const aligned = room[start] + (room[length] - box[length]) * shares[alignment]!;
			control[start] += Math.round(box[start] - aligned - control[start]);
		}
	}
}

const getAxes = ({ horizontalAlignment, verticalAlignment }: Control) =>
	[
		["left", "width", horizontalAlignment],
		["top", "height", verticalAlignment],
	] as const;

/** Whatever fills all of a container is its background. */
export const fills = ({ width, height }: Rectangle, { box }: Container): boolean => width >= box.width && height >= box.height;

/** The space that a control is given. */
export const getRoom = ({ parent }: Control, design: Design): { width: number; height: number } =>
	parent ? getInside(parent) : design.gui.designSize;

/** Converts pixels to the unit that the length has. A size fitted to the content becomes one in pixels. */
function resize(length: Placement["width"], pixels: number, room: number): Placement["width"] {
	const isShare = typeof length === "string" && length.trim().endsWith("%");
	return isShare && room > 0 ? `${Math.round((pixels / room) * 10_000) / 100}%` : pixels;
}

/** Moves and resizes controls together, within the rectangle around them. `before` is their state at the start of the drag. */
export class ControlTransform {
	readonly around: Rectangle;
	private readonly _before: { control: Control; placement: Placement; box: Rectangle; room: { width: number; height: number } }[];

	constructor(
		private readonly _design: Design,
		controls: readonly Control[] = _design.movable,
	) {
		this._before = controls.map((control) => ({
			control,
			placement: readPlacement(control),
			box: { ...control.box },
			room: getRoom(control, _design),
		}));
		this.around = getBoundingRectangle(controls.map(({ box }) => box));
	}

	/** Scales the controls to another rectangle. Rounded to whole pixels, as anybody would type them. */
	fill(target: Rectangle): void {
		const { around } = this;
		for (const { control, placement, box, room } of this._before) {
			for (const [start, length, alignment] of getAxes(control)) {
				const scale = around[length] > 0 ? target[length] / around[length] : 1;
				const grown = Math.round(box[length] * scale - box[length]);
				const moved = Math.round(target[start] + (box[start] - around[start]) * scale - box[start]);
				control[length] = grown === 0 ? placement[length] : resize(placement[length], Math.round(box[length] + grown), room[length]);
				// In a row or column, the following controls move along, and what is indented stays so when it grows.
				const isLined = isLine(control.parent) && (grown !== 0 || isAlongWidth(control.parent) === (length === "width"));
				control[start] = isLined ? placement[start] : placement[start] + moved + grown * shares[alignment]!;
			}
		}
		this._design.repaint();
	}

	moveBy(right: number, down: number): void {
		const { left, top } = this.around;
		this.fill({ ...this.around, left: left + right, top: top + down });
	}

	finish(): void {
		const changed = this._before.filter(({ control, placement }) => values.some((name) => control[name] !== placement[name]));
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
		writePlacements(this._before);
		this._design.repaint();
	}
}

export function getBoundingRectangle(boxes: readonly Rectangle[]): Rectangle {
	const left = Math.min(...boxes.map((box) => box.left));
	const top = Math.min(...boxes.map((box) => box.top));
	const right = Math.max(...boxes.map((box) => box.left + box.width));
	const bottom = Math.max(...boxes.map((box) => box.top + box.height));
	return boxes.length > 0 ? { left, top, width: right - left, height: bottom - top } : { left: 0, top: 0, width: 0, height: 0 };
}

export const overlap = (a: Rectangle, b: Rectangle): boolean =>
	a.left < b.left + b.width && b.left < a.left + a.width && a.top < b.top + b.height && b.top < a.top + a.height;

/** Between controls that come one after the other. */
const gap = 16;

/** Finds a free position for a new control: its default one, or else below or beside the others. */
function findFreeRectangle(wanted: Rectangle, room: Rectangle, others: readonly Rectangle[]): Rectangle | undefined {
	const within = (start: number, length: number, roomStart: number, roomLength: number) =>
		Math.max(roomStart, Math.min(start, roomStart + roomLength - length));
	const upwards = (a: number, b: number) => a - b;
	const rows = others.map(({ top, height }) => top + height + gap).filter((top) => top > wanted.top);
	const atRight = others.map(({ left, width }) => left + width + gap).filter((left) => left > wanted.left);
	const atLeft = others.map(({ left }) => left - gap - wanted.width).filter((left) => left < wanted.left);
	const columns = [wanted.left, ...atRight.sort(upwards), ...atLeft.sort(upwards).reverse()];
	return columns
		.flatMap((left) => [wanted.top, ...rows.sort(upwards)].map((top) => ({ left, top })))
		.map(({ left, top }) => ({
			...wanted,
			left: within(left, wanted.width, room.left, room.width),
			top: within(top, wanted.height, room.top, room.height),
		}))
		.find((rectangle) => !others.some((other) => overlap(rectangle, other)));
}

/** Moves a new control to where it covers no other one of the container, if there is enough space. */
export function placeFreely(design: Design, control: Control, container: Container): void {
	// The last painting may be older than the last edit. This one is never shown: it only updates the layout.
	const context = new OffscreenCanvas(1, 1).getContext("2d")!; // a canvas without any other context
	design.root.draw(context, { left: 0, top: 0, ...design.gui.designSize });
	const room = getInside(container);
	control.draw(context, room);
	const { box } = control;
	// Controls that fill the whole container are ignored, since everything else is on top of them.
	const isGround = ({ width, height }: Rectangle) => width >= room.width && height >= room.height;
	const others = container.children.filter((other) => other.isVisible && !isGround(other.box)).map((other) => other.box);
	const free = others.length > 0 && findFreeRectangle(box, room, others);
	if (free) {
		control.left += Math.round(free.left - box.left);
		control.top += Math.round(free.top - box.top);
	}
}
