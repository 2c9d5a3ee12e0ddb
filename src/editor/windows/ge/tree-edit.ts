import { Container, type Control } from "korvale-gui";
import { registerUndoRedo } from "../../../tools/undoredo.ts";
import type { Design } from "./design.ts";

interface Order {
	children: Map<Container, Control[]>;
	/** A control that changes its container may get others. */
	offsets: Map<Control, Pick<Control, "left" | "top">>;
	selected: readonly Control[];
}

/** Each container followed by its children: a move to another parent is an edit, even if the order stays the same. */
const list = ({ children }: Order): Control[] => [...children].flatMap(([container, content]) => [container, ...content]);

/**
 * Records changes to the tree of controls as one undo step:
 *
 *     const edit = new TreeEdit(design);
 *     ... add, remove and select as you like ...
 *     edit.finish();
 */
export class TreeEdit {
	private readonly _before: Order;

	constructor(private readonly _design: Design) {
		this._before = this._read();
	}

	finish(): void {
		const after = this._read();
		const controls = list(after);
		const former = list(this._before);
		if (controls.length !== former.length || controls.some((control, index) => control !== former[index])) {
			registerUndoRedo({
				objects: [...new Set([...former, ...controls])],
				undo: () => this._write(this._before),
				redo: () => this._write(after),
			});
		}
	}

	cancel(): void {
		this._write(this._before);
		this._design.refresh();
	}

	private _read(): Order {
		const controls = [...this._design.root.walk()];
		const containers = controls.filter((control) => control instanceof Container);
		return {
			children: new Map(containers.map((container) => [container, [...container.children]])),
			offsets: new Map(controls.map((control) => [control, { left: control.left, top: control.top }])),
			selected: this._design.selected,
		};
	}

	private _write({ children, offsets, selected }: Order): void {
		for (const container of this._read().children.keys()) {
			for (const child of [...container.children]) {
				container.remove(child);
			}
		}
		for (const [container, content] of children) {
			for (const child of content) {
				container.add(child);
			}
		}
		for (const [control, offset] of offsets) {
			Object.assign(control, offset);
		}
		this._design.selected = selected;
	}
}
