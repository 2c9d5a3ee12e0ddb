import { Container, type Control } from "korvale-gui";
import { type DragEvent, type KeyboardEvent, useEffect, useRef, useState } from "react";
import { registerSimpleUndoRedo } from "../../../tools/undoredo.ts";
import { cn } from "../../../ui/class-names.ts";
import { getObjectKey } from "../../../ui/object-key.ts";
import { RenameInput } from "../../../ui/rename-input.tsx";
import { Tree, type TreeHandle } from "../../../ui/tree.tsx";
import { type Design, listParents } from "./design.ts";
import { getControlIcon } from "./new-controls.ts";
import { isShown } from "./paint.ts";
import { canHold, moveSelected } from "./tree-edits.ts";
import { useDesign } from "./use-design.ts";

interface Row {
	control: Control;
	isSelected: boolean;
	isExpanded: boolean;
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
			const parents = listParents(last);
			setCollapsed((collapsed) => new Set([...collapsed].filter((control) => !parents.includes(control as Container))));
			requestAnimationFrame(() => tree.current?.scrollTo(getObjectKey(last)));
		}
	}, [last]);
	const makeRow = (control: Control): Row => ({
		control,
		isSelected: design.selected.includes(control),
		isExpanded: !collapsed.has(control),
		...(control instanceof Container && control.children.length > 0 && { childNodes: control.children.map(makeRow) }),
	});
	const toggle = ({ control }: Row) => {
		const next = new Set(collapsed);
		if (!next.delete(control)) {
			next.add(control);
		}
		setCollapsed(next);
	};
	const rename = (control: Control, name: string | null) => {
		setRenamed(null);
		if (name && name !== control.name) {
			registerSimpleUndoRedo({ object: control, property: "name", oldValue: control.name, newValue: name, executeRedo: true });
		}
	};
	const pressKey = (event: KeyboardEvent) => {
		if (event.key === "F2" && last?.parent) {
			event.preventDefault();
			setRenamed(last);
		}
	};
	return (
		<div className="h-full" onKeyDown={pressKey}>
			<Tree<Row>
				ref={tree}
				className="p-1"
				rows={[makeRow(design.root)]}
				getId={({ control }) => getObjectKey(control)}
				onToggle={toggle}
				onClick={({ control }, { ctrlKey, metaKey, shiftKey }) =>
					ctrlKey || metaKey || shiftKey ? design.toggle(control) : design.select([control])
				}
				onSpan={(rows) => design.select(rows.map(({ control }) => control))}
				onDoubleClick={({ control }) => control.parent && setRenamed(control)}
				onContextMenu={({ control }) => !design.selected.includes(control) && design.select([control])}
				renderIcon={({ control }) => {
					const Icon = getControlIcon(control);
					return <Icon className="size-3.5 shrink-0 text-muted-foreground" />;
				}}
				renderLabel={({ control }) =>
					control === renamed ? (
						<RenameInput name={control.name} isActive onEnd={(name) => rename(control, name)} />
					) : (
						<Label design={design} control={control} />
					)
				}
			/>
		</div>
	);
}

type DropPosition = "before" | "into" | "behind";

const dropClasses: Record<DropPosition, string> = {
	before: "shadow-[0_-1px_0_0_var(--ring)]",
	behind: "shadow-[0_1px_0_0_var(--ring)]",
	into: "rounded-sm bg-ring/30",
};

/** The top and bottom edges of a row represent the gaps between rows. */
function findDropPosition({ control }: { control: Control }, event: DragEvent): DropPosition {
	const { top, height } = event.currentTarget.getBoundingClientRect();
	const share = (event.clientY - top) / height;
	if (!control.parent) {
		return "into";
	}
	const edge = control instanceof Container ? 0.3 : 0.5;
	return share < edge ? "before" : share > 1 - edge ? "behind" : "into";
}

function Label({ design, control }: { design: Design; control: Control }) {
	const [position, setPosition] = useState<DropPosition | null>(null);
	const find = (event: DragEvent) => {
		const position = findDropPosition({ control }, event);
		const container = position === "into" ? (control as Container) : control.parent!; // only containers have an inside
		return design.movable.length > 0 && canHold(design, container) ? { position, container } : null;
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
				if (!design.selected.includes(control)) {
					design.select([control]);
				}
			}}
			onDragOver={(event) => {
				const found = find(event);
				if (found) {
					event.preventDefault();
				}
				setPosition(found?.position ?? null);
			}}
			onDragLeave={() => setPosition(null)}
			onDrop={(event) => {
				event.preventDefault();
				setPosition(null);
				const found = find(event);
				if (found) {
					const { container } = found;
					const own = container.children.indexOf(control);
					moveSelected(
						design,
						container,
						found.position === "into" ? container.children.length : found.position === "before" ? own : own + 1,
					);
				}
			}}
		>
			{control.parent ? control.name || control.getClassName() : design.record["name"] || "Menu"}
		</span>
	);
}
