/*
 * Shows the controls of a design as a tree and lets the user select, rename and drag them. Its
 * rows are built anew from `design.root` at each drawing; only the collapsed and the renamed
 * controls are state of the component, while the selection belongs to the design. Clicks pass
 * through `selectRow` to `design.select`, and new names go to the undo list. A drag starts and
 * ends in a `Label`: `findDrop` turns the height of the pointer into a container and an index, and
 * `moveSelected` puts the selected controls there.
 */
import { Button, Container, type Control } from "korvale-gui";
import { type DragEvent, type KeyboardEvent, useEffect, useRef, useState } from "react";
import type { SelectionKeys } from "../../../tools/os.ts";
import { registerSimpleUndoRedo } from "../../../tools/undoredo.ts";
import { cn } from "../../../ui/class-names.ts";
import { getObjectKey } from "../../../ui/object-key.ts";
import { RenameInput } from "../../../ui/rename-input.tsx";
import { selectByClick } from "../../../ui/select-by-click.ts";
import { listShown, Tree, type TreeHandle } from "../../../ui/tree.tsx";
import { type Design, listParents } from "./design.ts";
import { getControlIcon } from "./new-controls.ts";
import { isShown } from "./paint.ts";
import { canHold, moveSelected } from "./tree-edits.ts";
import { useDesign } from "./use-design.ts";

interface Row {
	control: Control;
	isSelected: boolean;
	isExpanded: boolean;
	/**
	 * Left out when there are no children, so that an empty container doesn't count as open in
	 * `Label`.
	 */
	childNodes?: Row[];
}

/** The tree of all controls, including hidden and covered ones. Rows can be dragged into and between others. */
export function Outline({ design }: { design: Design }) {
	useDesign(design);
	const [collapsed, setCollapsed] = useState<ReadonlySet<Control>>(new Set());
	const [renamed, setRenamed] = useState<Control | null>(null);
	const tree = useRef<TreeHandle>(null);
	const last = design.selected.at(-1);
	// Whatever is selected on the canvas shows here.
	useEffect(() => {
		if (last) {
			// Opens every container around the control, as a row within a collapsed one can't be
			// scrolled to. Scrolling waits for the next frame, when the opened rows have been
			// drawn.
			const parents = listParents(last);
			setCollapsed((collapsed) => new Set([...collapsed].filter((control) => !parents.includes(control as Container))));
			requestAnimationFrame(() => tree.current?.scrollTo(getObjectKey(last)));
		}
	}, [last]);
	// Only collapsed controls are remembered, so new ones start out expanded. The spread of
	// `false` adds nothing, which leaves a control without children without `childNodes`.
	const makeRow = (control: Control): Row => ({
		control,
		isSelected: design.selected.includes(control),
		isExpanded: !collapsed.has(control),
		...(control instanceof Container && control.children.length > 0 && { childNodes: control.children.map(makeRow) }),
	});
	const toggle = ({ control }: Row) => {
		const next = new Set(collapsed);
		// `delete` returns false if the control wasn't collapsed, and then it is added. The set is
		// a copy, because React only draws again for another object.
		if (!next.delete(control)) {
			next.add(control);
		}
		setCollapsed(next);
	};
	const rename = (control: Control, name: string | null) => {
		// The field closes in any case. Null, an empty text or the same name leave the control as
		// it is and add no undo step.
		setRenamed(null);
		if (name && name !== control.name) {
			registerSimpleUndoRedo({ object: control, property: "name", oldValue: control.name, newValue: name, executeRedo: true });
		}
	};
	const pressKey = (event: KeyboardEvent) => {
		// The root has no parent and can't be renamed here, just as a double click on it does
		// nothing.
		if (event.key === "F2" && last?.parent) {
			event.preventDefault();
			setRenamed(last);
		}
	};
	const rows = [makeRow(design.root)];
	return (
		<div className="h-full" onKeyDown={pressKey}>
			<Tree<Row>
				ref={tree}
				className="p-1"
				rows={rows}
				getId={({ control }) => getObjectKey(control)}
				onToggle={toggle}
				// Ctrl with an arrow changes the order.
				leavesKey={({ ctrlKey, metaKey }) => ctrlKey || metaKey}
				onClick={({ control }, keys) => design.select(selectRow(design.selected, control, keys, () => listShown(rows).rows))}
				onSpan={(rows) => design.select(rows.map(({ control }) => control))}
				onDoubleClick={({ control }) => control.parent && setRenamed(control)}
				onContextMenu={({ control }) => !design.selected.includes(control) && design.select([control])}
				renderIcon={({ control }) => {
					const Icon = getControlIcon(control);
					return <Icon className="size-3.5 shrink-0 text-muted-foreground" />;
				}}
				renderLabel={({ control, isExpanded, childNodes }) =>
					control === renamed ? (
						<RenameInput name={control.name} isActive onEnd={(name) => rename(control, name)} />
					) : (
						<Label design={design} control={control} isOpen={isExpanded && childNodes !== undefined} />
					)
				}
			/>
		</div>
	);
}

/** The text of each button has a row, too: of a range, only the outermost controls are selected. */
export function selectRow(selected: readonly Control[], control: Control, keys: SelectionKeys, getRows: () => readonly Row[]): Control[] {
	// The rows are only listed if `selectByClick` asks for them. With Shift, a range over a
	// button, its label and an image yields the button and the image: the label goes because its
	// parent is chosen as well. A range that starts at the label keeps it. Without Shift, nothing
	// is filtered.
	const chosen = selectByClick(selected, control, keys, () => getRows().map(({ control }) => control));
	return keys.shiftKey ? chosen.filter((control) => !listParents(control).some((parent) => chosen.includes(parent))) : chosen;
}

type DropPosition = "before" | "into" | "behind" | "first";

/**
 * "behind" and "first" draw the same line below the row, though they lead to different containers.
 */
const dropClasses: Record<DropPosition, string> = {
	before: "shadow-[0_-1px_0_0_var(--ring)]",
	behind: "shadow-[0_1px_0_0_var(--ring)]",
	first: "shadow-[0_1px_0_0_var(--ring)]",
	into: "rounded-sm bg-ring/30",
};

/**
 * Where a drop leads at this share of a row's height. The top and bottom edges represent the gaps between rows: below the row of an
 * open container, that is its first place.
 */
export function findDrop(
	control: Control,
	isOpen: boolean,
	share: number,
): { position: DropPosition; container: Container; index: number } {
	const { parent } = control;
	// Containers have three zones, others two halves. In a container's row of 20 pixels, a pointer
	// at 5 (0.25) means before it, at 10 (0.5) into it, and at 15 (0.75) behind it or, if it is
	// open, its first place.
	const edge = control instanceof Container ? 0.3 : 0.5;
	// The root has no siblings, so its whole row means into it, at the end. For this reason, the
	// code below can rely on a parent.
	if (control instanceof Container && (!parent || (share >= edge && share < 1 - edge))) {
		return { position: "into", container: control, index: control.children.length };
	}
	// Buttons are left out: below the row of an open button, the drop leads behind the button and
	// not before its text.
	if (control instanceof Container && !(control instanceof Button) && isOpen && share >= edge) {
		return { position: "first", container: control, index: 0 };
	}
	// The index counts the children as they are now, including those being dragged. For the third
	// child, "before" gives 2 and "behind" gives 3; `moveSelected` looks up the next child that
	// stays before it removes any, so nothing has to be subtracted here.
	const index = parent!.children.indexOf(control); // only the menu itself has none
	return share < edge ? { position: "before", container: parent!, index } : { position: "behind", container: parent!, index: index + 1 };
}

function Label({ design, control, isOpen }: { design: Design; control: Control; isOpen: boolean }) {
	const [position, setPosition] = useState<DropPosition | null>(null);
	// Null means that a drop isn't possible here: something else is dragged, nothing can be moved,
	// or the container is one of the moved controls or lies within one. The type is tested rather
	// than the data, which browsers withhold until the drop.
	const find = (event: DragEvent) => {
		const { top, height } = event.currentTarget.getBoundingClientRect();
		const found = findDrop(control, isOpen, (event.clientY - top) / height);
		const isControl = event.dataTransfer.types.includes("gui/control"); // pictures are dropped on the canvas
		return isControl && design.movable.length > 0 && canHold(design, found.container) ? found : null;
	};
	return (
		<span
			className={cn(
				"flex h-full items-center truncate",
				!isShown(control) && "text-muted-foreground line-through",
				position && dropClasses[position],
			)}
			draggable={control.parent !== null}
			onDragStart={(event) => {
				event.dataTransfer.effectAllowed = "move";
				event.dataTransfer.setData("gui/control", control.name);
				// What moves is the selection, not the control named in the data. A row that is
				// already selected therefore takes the others along, and any other row has to
				// replace the selection first.
				if (!design.selected.includes(control)) {
					design.select([control]);
				}
			}}
			onDragOver={(event) => {
				const found = find(event);
				if (found) {
					// Browsers only allow a drop where this event is cancelled.
					event.preventDefault();
				}
				setPosition(found?.position ?? null);
			}}
			onDragLeave={() => setPosition(null)}
			onDrop={(event) => {
				event.preventDefault();
				setPosition(null);
				// Searched again, since the state holds just the position for the marking, not the
				// container and the index.
				const found = find(event);
				if (found) {
					moveSelected(design, found.container, found.index);
				}
			}}
		>
			{control.parent ? control.name || control.getClassName() : design.record["name"] || "Menu"}
		</span>
	);
}
