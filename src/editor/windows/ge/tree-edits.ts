import type { PlainRecord } from "korvale";
import { Button, Container, Control } from "korvale-gui";
import { isLine, keepPlace, placeFreely } from "./control-layout.ts";
import { type Design, listParents } from "./design.ts";
import { TreeEdit } from "./tree-edit.ts";

/** In which a control lies, if it does. */
export const findButton = (control: Control): Button | undefined => listParents(control).find((parent) => parent instanceof Button);

/**
 * Where a new control is inserted: into the selected container, or else after the selected control. Buttons don't get further
 * children, even if their text is selected.
 */
function findInsertion({ root, selected }: Design, isBeside = false): { parent: Container; index: number } {
	const last = selected.at(-1) ?? root;
	const control = isBeside ? last : (findButton(last) ?? last);
	const isOpen = control === root || (control instanceof Container && !(control instanceof Button) && !isBeside);
	const parent = isOpen ? (control as Container) : (control.parent ?? root); // just tested
	return { parent, index: isOpen ? parent.children.length : parent.children.indexOf(control) + 1 };
}

function insert(design: Design, controls: readonly Control[], { parent, index } = findInsertion(design)): void {
	const edit = new TreeEdit(design);
	nameFreely(design, controls);
	for (const control of controls) {
		if (isLine(parent)) {
			dropOffsets(control);
		}
		// A pasted control that covers its original exactly would look as if nothing had happened. In a row or column the others
		// make room.
		while (!isLine(parent) && parent.children.some((other) => isAt(other, control))) {
			control.left += 20;
			control.top += 20;
		}
	}
	for (const [offset, control] of controls.entries()) {
		parent.add(control, index + offset);
	}
	design.selected = controls;
	edit.finish();
}

/** In a row or column, the order places a control. */
const dropOffsets = (control: Control): void => void Object.assign(control, { left: 0, top: 0 });

const isAt = (one: Control, other: Control) =>
	one.getClassName() === other.getClassName() &&
	(["left", "top", "horizontalAlignment", "verticalAlignment"] as const).every((name) => one[name] === other[name]);

/** "Button", "Button 2": scripts find controls by their names. */
function nameFreely({ root }: Design, controls: readonly Control[]): void {
	const names = new Set([...root.walk()].map((control) => control.name));
	const isNamed = (control: Control) => controls.includes(control) || control instanceof Button;
	for (const control of controls.flatMap((control) => [...control.walk()].filter(isNamed))) {
		const first = control.name.replace(/ \d+$/, "");
		for (let number = 2; first && names.has(control.name); number++) {
			control.name = `${first} ${number}`;
		}
		names.add(control.name);
	}
}

/**
 * Creates a control from a record, as when a file is read. `offset` is relative to the centre of the menu; without it, a free
 * position is chosen.
 */
export function addControl(design: Design, record: PlainRecord, offset?: { left: number; top: number }): void {
	const control = Control.Parse({ ...record, ...offset, name: record["name"] ?? record["className"] });
	const insertion = offset ? { parent: design.root, index: design.root.children.length } : findInsertion(design);
	if (!offset && !isLine(insertion.parent)) {
		placeFreely(design, control, insertion.parent);
	}
	insert(design, [control], insertion);
}

export function removeSelected(design: Design): void {
	const edit = new TreeEdit(design);
	for (const control of design.movable) {
		control.parent?.remove(control);
	}
	design.selected = [];
	edit.finish();
}

/** Whether the selected controls can be moved into the container: none of them may contain it. */
export const canHold = (design: Design, container: Container): boolean =>
	![container, ...listParents(container)].some((control) => design.movable.includes(control));

/** Before the child that has this index now. */
export function moveSelected(design: Design, parent: Container, index: number): void {
	const edit = new TreeEdit(design);
	const moved = inOrder(design);
	putTogether(
		design,
		moved,
		parent,
		parent.children.slice(index).find((child) => !moved.includes(child)),
	);
	edit.finish();
}

/** Inserts them one after the other, before a child that isn't one of them, or at the end. */
export function putTogether(design: Design, controls: readonly Control[], parent: Container, next: Control | undefined): void {
	const newcomers = controls.filter((control) => control.parent !== parent);
	for (const control of controls) {
		control.parent?.remove(control);
	}
	const index = next ? parent.children.indexOf(next) : parent.children.length;
	for (const [offset, control] of controls.entries()) {
		parent.add(control, index + offset);
	}
	for (const control of newcomers) {
		isLine(parent) ? dropOffsets(control) : keepPlace(control, design);
	}
}

/** Moves the selection by one index among its siblings. */
export function shiftSelected(design: Design, by: 1 | -1): void {
	const edit = new TreeEdit(design);
	const moved = inOrder(design);
	for (const control of by > 0 ? moved.toReversed() : moved) {
		const parent = control.parent!; // the menu itself is none of these
		const index = parent.children.indexOf(control) + by;
		const neighbour = parent.children[index];
		if (neighbour && !moved.includes(neighbour)) {
			parent.add(control, index);
		}
	}
	edit.finish();
}

/** In the order of the menu, whatever the order of selection. */
export function inOrder(design: Design): Control[] {
	const { movable } = design;
	return [...design.root.walk()].filter((control) => movable.includes(control));
}

// The clipboard stores text, which can be pasted into another menu or a file.

const mark = "korvale-controls";

/** The copied controls and their copies. While only such are selected, further copies are inserted beside them, not into them. */
let copied = new Set<Control>();

export function copySelected(design: Design): string {
	copied = new Set(design.selected);
	return JSON.stringify({ [mark]: inOrder(design).map((control) => control.serialize()) });
}

/** Returns whether the text contained controls. */
export function paste(design: Design, text: string): boolean {
	let records: unknown;
	try {
		records = JSON.parse(text)?.[mark];
	} catch {
		return false;
	}
	if (!Array.isArray(records)) {
		return false;
	}
	const controls = records.map((record) => Control.Parse(record));
	const { selected } = design;
	insert(
		design,
		controls,
		findInsertion(
			design,
			selected.every((control) => copied.has(control)),
		),
	);
	for (const control of controls) {
		copied.add(control);
	}
	return true;
}
