import { Minus, Plus } from "lucide-react";
import type { ReactNode } from "react";
import { Button } from "../../../../ui/button.tsx";
import { getObjectKey } from "../../../../ui/object-key.ts";
import { ReorderableList } from "../../../../ui/reorderable-list.tsx";
import { useRedraw } from "../../../../ui/use-redraw.ts";
import { Searched } from "../../../fields/search.ts";
import { useKeyboardScope } from "../../../keyboard-scope.ts";

interface PickedListProps<T extends object> {
	/** The owner of the list. */
	owner: object;
	title: string;
	items: readonly T[];
	/** Returns what was added. */
	onAdd(): T;
	onRemove(item: T): void;
	/** Called with each new order during a drag; without it, items can't be dragged. */
	onReorder?(items: T[]): void;
	onDragStart?(): void;
	onDragEnd?(): void;
	/** The fields of the selected item. */
	children(selected: T): ReactNode;
}

/** The selection of each owner. The panel is rebuilt after an undo, and must show the same item. */
const lastPicked = new WeakMap<object, object>();

/** A list of named items. The selected one is edited below. */
export function PickedList<T extends { name: string }>(props: PickedListProps<T>) {
	const { owner, title, items, onAdd, onRemove, onReorder, onDragStart, onDragEnd, children } = props;
	const redraw = useRedraw();
	const selected = items.find((item) => item === lastPicked.get(owner)) ?? items[0];
	const pick = (item: T) => {
		lastPicked.set(owner, item);
		redraw();
	};
	const remove = () => selected && onRemove(selected);
	const list = useKeyboardScope({ remove, owner });
	const row = (item: T) => (
		<div
			role="option"
			tabIndex={-1}
			aria-selected={item === selected}
			className={`flex h-6 items-center rounded-sm px-2 outline-none ${item === selected ? "bg-selected" : "hover:bg-accent"}`}
			onClick={() => pick(item)}
		>
			<span className="truncate">{item.name || "Unnamed"}</span>
		</div>
	);
	return (
		<>
			<Searched label={[title, ...items.map(({ name }) => name)].join(" ")}>
				<div className="flex items-center gap-1 px-1">
					<span className="grow truncate font-medium">{title}</span>
					<Button variant="ghost" size="icon-sm" aria-label="Remove" disabled={!selected} onClick={remove}>
						<Minus />
					</Button>
					<Button variant="ghost" size="icon-sm" aria-label="Add" onClick={() => pick(onAdd())}>
						<Plus />
					</Button>
				</div>
				<div ref={list} role="listbox" aria-label={title} tabIndex={-1} className="max-h-60 overflow-y-auto outline-none">
					{onReorder ? (
						<ReorderableList
							items={items}
							getKey={getObjectKey}
							renderItem={row}
							onReorder={onReorder}
							onDragStart={onDragStart}
							onDragEnd={onDragEnd}
						/>
					) : (
						items.map((item) => <div key={getObjectKey(item)}>{row(item)}</div>)
					)}
				</div>
			</Searched>
			{selected && (
				<div key={getObjectKey(selected)} className="flex flex-col gap-1">
					{children(selected)}
				</div>
			)}
		</>
	);
}
