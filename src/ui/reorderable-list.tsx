import { type ReactNode, useLayoutEffect, useRef, useState } from "react";
import { cn } from "./class-names.ts";

export interface ReorderableListProps<T> {
	items: readonly T[];
	getKey: (item: T) => string | number;
	renderItem: (item: T, isDragged: boolean) => ReactNode;
	/** Every new order, while the user still drags. */
	onReorder: (items: T[]) => void;
	onDragStart?: (item: T) => void;
	onDragEnd?: (item: T) => void;
	className?: string;
}

interface Drag {
	key: string | number;
	/** Where the row was grabbed, from its top. */
	grip: number;
	pointerY: number;
	hasMoved: boolean;
}

/** Inside these a press has a meaning of its own. */
const controls = "button, input, textarea, select, a, [role=switch], [role=slider], [contenteditable]";

/** Rows that can be dragged up and down. */
export function ReorderableList<T>(props: ReorderableListProps<T>) {
	const { items, getKey, renderItem, onReorder, onDragStart, onDragEnd, className } = props;
	const list = useRef<HTMLDivElement>(null);
	const drag = useRef<Drag | null>(null);
	const [draggedKey, setDraggedKey] = useState<string | number>();

	const rowAt = (index: number) => list.current?.children[index] as HTMLElement | undefined; // rows are divs

	/** Keeps the dragged row under the pointer; answers its middle. */
	const placeRow = (index: number) => {
		const row = rowAt(index)!;
		const top = drag.current!.pointerY - list.current!.getBoundingClientRect().top - drag.current!.grip;
		row.style.transform = `translateY(${top - row.offsetTop}px)`;
		return top + row.offsetHeight / 2;
	};

	useLayoutEffect(() => {
		const index = items.findIndex((item) => getKey(item) === drag.current?.key);
		if (drag.current?.hasMoved && index >= 0) {
			placeRow(index);
		}
	});

	const move = (pointerY: number) => {
		const current = drag.current!;
		current.pointerY = pointerY;
		const index = items.findIndex((item) => getKey(item) === current.key);
		const middle = placeRow(index);
		for (const other of [index - 1, index + 1]) {
			const row = rowAt(other);
			const passed = row && (other < index ? middle < row.offsetTop + row.offsetHeight / 2 : middle > row.offsetTop + row.offsetHeight / 2);
			if (passed) {
				const order = [...items];
				order.splice(other, 0, ...order.splice(index, 1));
				onReorder(order);
				return;
			}
		}
	};

	const end = (item: T, row: HTMLElement) => {
		const moved = drag.current?.hasMoved;
		drag.current = null;
		if (moved) {
			row.style.transform = "";
			setDraggedKey(undefined);
			onDragEnd?.(item);
		}
	};

	return (
		<div ref={list} className={cn("relative flex flex-col", className)}>
			{items.map((item) => {
				const key = getKey(item);
				return (
					<div
						key={key}
						className={cn("relative", draggedKey === key && "z-10 cursor-grabbing opacity-90 shadow-layer")}
						onPointerDown={(event) => {
							if (event.button === 0 && !(event.target as Element).closest(controls)) {
								const grip = event.clientY - event.currentTarget.getBoundingClientRect().top;
								drag.current = { key, grip, pointerY: event.clientY, hasMoved: false };
							}
						}}
						onPointerMove={(event) => {
							const current = drag.current;
							if (current?.key !== key || (!current.hasMoved && Math.abs(event.clientY - current.pointerY) < 4)) {
								return;
							}
							if (!current.hasMoved) {
								current.hasMoved = true;
								event.currentTarget.setPointerCapture(event.pointerId);
								setDraggedKey(key);
								onDragStart?.(item);
							}
							move(event.clientY);
						}}
						onPointerUp={(event) => end(item, event.currentTarget)}
						onPointerCancel={(event) => end(item, event.currentTarget)}
					>
						{renderItem(item, draggedKey === key)}
					</div>
				);
			})}
		</div>
	);
}
