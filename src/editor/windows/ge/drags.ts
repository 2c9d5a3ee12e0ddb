import { Container, type Control } from "korvale-gui";
import type { DragGesture } from "../../timeline/drag.ts";
import { ControlTransform, fills, isAlongWidth, isLine, overlap, type Rectangle } from "./control-layout.ts";
import type { Design } from "./design.ts";
import { TreeEdit } from "./tree-edit.ts";
import { findButton, inOrder, putTogether } from "./tree-edits.ts";

// The drags on the canvas. Distances are in pixels of the menu.

/** Where the pointer is, in the menu. */
interface Point {
	x: number;
	y: number;
}

/** Moves the selection. In a row or column, this changes the order. */
export function startMove(design: Design, from: Point): DragGesture {
	const controls = inOrder(design);
	const [first] = controls;
	const isReordering = first && isLine(first.parent) && controls.every(({ parent }) => parent === first.parent);
	if (isReordering) {
		return startReordering(design, controls, first.parent!, from);
	}
	const placing = new ControlTransform(
		design,
		controls.filter(({ parent }) => !isLine(parent)),
	);
	return { move: (right, down) => placing.moveBy(right, down), finish: () => placing.finish(), cancel: () => placing.cancel() };
}

function startReordering(design: Design, controls: Control[], line: Container, from: Point): DragGesture {
	const edit = new TreeEdit(design);
	const [start, length] = isAlongWidth(line) ? (["left", "width"] as const) : (["top", "height"] as const);
	return {
		move(right, down) {
			const pointer = start === "left" ? from.x + right : from.y + down;
			const others = line.children.filter((child) => !controls.includes(child));
			putTogether(
				design,
				controls,
				line,
				others.find(({ box }) => pointer < box[start] + box[length] / 2),
			);
			design.repaint();
		},
		finish: () => edit.finish(),
		cancel: () => edit.cancel(),
	};
}

/** -1 at the left or upper side, 1 at the right or lower one, 0 between them. */
export interface Handle {
	x: -1 | 0 | 1;
	y: -1 | 0 | 1;
}

/** Moves some sides of the selection; the opposite ones stay in place. */
export function startResizing(design: Design, { x, y }: Handle): DragGesture {
	const placing = new ControlTransform(design);
	const { left, top, width, height } = placing.around;
	return {
		move(right, down) {
			const size = { width: Math.max(1, width + right * x), height: Math.max(1, height + down * y) };
			placing.fill({ ...size, left: x < 0 ? left + width - size.width : left, top: y < 0 ? top + height - size.height : top });
		},
		finish: () => placing.finish(),
		cancel: () => placing.cancel(),
	};
}

/** Other controls lie on it, so a drag that begins there selects among them, until it is selected itself. */
export const isBackground = ({ box, parent }: Control): boolean => parent !== null && parent.children.length > 1 && fills(box, parent);

/** Selects the controls that the rectangle touches, among the direct children of the container in which it started. */
export function startSelecting(
	design: Design,
	from: Point,
	container: Container,
	show: (rectangle: Rectangle | null) => void,
): DragGesture {
	const before = design.selected;
	return {
		move(right, down) {
			const rectangle = {
				left: Math.min(from.x, from.x + right),
				top: Math.min(from.y, from.y + down),
				width: Math.abs(right),
				height: Math.abs(down),
			};
			const touched = container.children.filter((child) => child.isVisible && !isBackground(child) && overlap(child.box, rectangle));
			if (touched.length !== design.selected.length || touched.some((control) => !design.selected.includes(control))) {
				design.select(touched);
			}
			show(rectangle);
		},
		finish: () => show(null),
		cancel() {
			design.select(before);
			show(null);
		},
	};
}

/**
 * Finds the clicked control: the topmost one, preferably a visible one. A button counts as a whole, unless something inside it is
 * selected already; `isDeep` selects inside it.
 */
export function pick(design: Design, { x, y }: Point, isDeep: boolean): Control | null {
	const isSurface = (control: Control) => control instanceof Container && !control.background && !control.borderColor;
	const deepest = design.root.findAt(x, y, (control) => !isSurface(control)) ?? design.root.findAt(x, y, () => true);
	const button = isDeep || !deepest ? null : findButton(deepest);
	const found = button && ![...button.walk()].some((part) => part !== button && design.selected.includes(part)) ? button : deepest;
	return found === design.root ? null : found;
}
