import type { PlainRecord } from "korvale";
import { Button, Container, Control } from "korvale-gui";
import { isLine, placeFreely } from "./control-layout.ts";
import { type Design, listParents } from "./design.ts";
import { TreeEdit } from "./tree-edit.ts";

/** In which a control lies, if it does. */
export const findButton = (control: Control): Button | undefined => listParents(control).find((parent) => parent instanceof Button);

/**
 * Where something new belongs: into the selected container, else behind what is selected. A button is finished as it is, also
 * when its text is selected.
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
		// One that covers another of its kind exactly would look as if nothing had happened. In a line the others make room.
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

const isAt = (one: Control, other: Control) =>
	one.getClassName() === other.getClassName() &&
	(["left", "top", "horizontalAlignment", "verticalAlignment"] as const).every((name) => one[name] === other[name]);

/** "Button", "Button 2": scripts find controls by their names. */
function nameFreely({ root }: Design, controls: readonly Control[]): void {
	const names = new Set([...root.walk()].map((control) => control.name));
	for (const control of controls) {
		const first = control.name.replace(/ \d+$/, "");
		for (let number = 2; first && names.has(control.name); number++) {
			control.name = `${first} ${number}`;
		}
		names.add(control.name);
	}
}

/** Made through the registry, from what files would say. `offset` moves it from the middle of the menu; without one it looks for room. */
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

/** Whether the selected controls may come to lie in the container: none of them into itself. */
export const canHold = (design: Design, container: Container): boolean =>
	![container, ...listParents(container)].some((control) => design.movable.includes(control));

/** Before the child that has this index now. */
export function moveSelected(design: Design, parent: Container, index: number): void {
	const edit = new TreeEdit(design);
	const moved = inOrder(design);
	putTogether(
		moved,
		parent,
		parent.children.slice(index).find((child) => !moved.includes(child)),
	);
	edit.finish();
}

/** One behind the other, before a child that is none of them, or at the end. */
export function putTogether(controls: readonly Control[], parent: Container, next: Control | undefined): void {
	for (const control of controls) {
		control.parent?.remove(control);
	}
	const index = next ? parent.children.indexOf(next) : parent.children.length;
	for (const [offset, control] of controls.entries()) {
		parent.add(control, index + offset);
	}
}

/** By one index among those around them. */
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

/** As they lie in the menu, however they were selected. */
export function inOrder(design: Design): Control[] {
	const { movable } = design;
	return [...design.root.walk()].filter((control) => movable.includes(control));
}

// The clipboard carries text. Another menu can take it, and so can a file.

const mark = "korvale-controls";

/** What is still selected after it was copied gets its copies beside it, not into it. */
let copied: readonly Control[] = [];

export function copySelected(design: Design): string {
	copied = design.selected;
	return JSON.stringify({ [mark]: inOrder(design).map((control) => control.serialize()) });
}

/** Returns whether the text held controls. */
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
	insert(design, controls, findInsertion(design, design.selected === copied));
	return true;
}
