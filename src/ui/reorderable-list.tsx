import { isClick, type PointerMoment } from "korvale/click";
import { type ReactNode, useEffect, useLayoutEffect, useRef, useState } from "react";
import { cn } from "./class-names.ts";
import { swallowClick, swallowClickOfRelease } from "./swallow-click.ts";

export interface ReorderableListProps<T> {
	items: readonly T[];
	getKey: (item: T) => string | number;
	renderItem: (item: T, isDragged: boolean) => ReactNode;
	/** Called with every new order, even while the user is dragging, and with the former one if Escape ends the drag. */
	onReorder: (items: T[]) => void;
	onDragStart?: (item: T) => void;
	/** Not after Escape. */
	onDragEnd?: (item: T) => void;
	className?: string;
}

interface Drag<T> {
	key: string | number;
	/** Where the row was grabbed, relative to its top. */
	grip: number;
	pointerY: number;
	hasMoved: boolean;
	order: readonly T[];
	/** Removes the pointer listeners at the end of the drag. */
	listening: AbortController;
}

/** Pressing one of these elements doesn't start a drag, except for a name that is a button. */
const controls = "button:not([data-grip]), input, textarea, select, a, [role=switch], [role=slider], [contenteditable]";

/** Rows that can be reordered by dragging. */
export function ReorderableList<T>(props: ReorderableListProps<T>) {
	const { items, getKey, renderItem, className } = props;
	const list = useRef<HTMLDivElement>(null);
	const drag = useRef<Drag<T> | null>(null);
	const [draggedKey, setDraggedKey] = useState<string | number>();
	/** A ref, because a drag continues while the list is rendered again. */
	const latest = useRef(props);
	latest.current = props;

	const rowAt = (index: number) => list.current?.children[index] as HTMLElement | undefined; // rows are divs

	/** Keeps the dragged row under the pointer. Returns its top and bottom. */
	const placeRow = (index: number) => {
		const row = rowAt(index)!;
		const top = drag.current!.pointerY - list.current!.getBoundingClientRect().top - drag.current!.grip;
		row.style.transform = `translateY(${top - row.offsetTop}px)`;
		return [top, top + row.offsetHeight] as const;
	};

	const findDragged = () => latest.current.items.findIndex((item) => getKey(item) === drag.current?.key);

	useLayoutEffect(() => {
		const index = findDragged();
		if (drag.current?.hasMoved && index >= 0) {
			placeRow(index);
		}
	});
	useEffect(() => () => drag.current?.listening.abort(), []);

	const move = (pointerY: number) => {
		const { items, onReorder } = latest.current;
		drag.current!.pointerY = pointerY;
		const index = findDragged();
		if (index < 0) {
			return;
		}
		const [top, bottom] = placeRow(index);
		const topOf = (other: number) => rowAt(other)!.offsetTop;
		const bottomOf = (other: number) => topOf(other) + rowAt(other)!.offsetHeight;
		// A fast movement can pass several rows at once. The leading edge counts, because the centre of a tall row may never
		// reach a small one.
		let target = index;
		while (target < items.length - 1 && bottom > bottomOf(target + 1)) {
			target++;
		}
		while (target > 0 && top < topOf(target - 1)) {
			target--;
		}
		if (target !== index) {
			const order = [...items];
			order.splice(target, 0, ...order.splice(index, 1));
			onReorder(order);
		}
	};

	const end = (item: T, isCancelled = false) => {
		const { hasMoved, listening, order } = drag.current!;
		const row = rowAt(findDragged());
		listening.abort();
		drag.current = null;
		if (hasMoved) {
			row?.style.removeProperty("transform");
			setDraggedKey(undefined);
			if (isCancelled) {
				latest.current.onReorder([...order]);
				swallowClickOfRelease();
			} else {
				latest.current.onDragEnd?.(item);
				swallowClick();
			}
		}
	};

	const press = (item: T, row: HTMLElement, pressed: PointerMoment) => {
		const key = getKey(item);
		const listening = new AbortController();
		const { signal } = listening;
		drag.current?.listening.abort();
		drag.current = {
			key,
			grip: pressed.clientY - row.getBoundingClientRect().top,
			pointerY: pressed.clientY,
			hasMoved: false,
			order: latest.current.items,
			listening,
		};
		// On the window, because a row that is moved in the DOM loses the pointer capture.
		window.addEventListener(
			"pointermove",
			(event) => {
				const current = drag.current!;
				if (!current.hasMoved) {
					if (isClick(pressed, event)) {
						return;
					}
					current.hasMoved = true;
					setDraggedKey(key);
					latest.current.onDragStart?.(item);
				}
				move(event.clientY);
			},
			{ signal },
		);
		window.addEventListener("pointerup", () => end(item), { signal });
		window.addEventListener("pointercancel", () => end(item), { signal });
		window.addEventListener(
			"keydown",
			(event) => {
				if (event.key === "Escape") {
					event.preventDefault();
					event.stopPropagation();
					end(item, true);
				}
			},
			{ signal, capture: true },
		);
	};

	return (
		<div ref={list} className={cn("relative flex flex-col", className)}>
			{items.map((item) => {
				const key = getKey(item);
				return (
					<div
						key={key}
						className={cn("relative select-none", draggedKey === key && "z-10 cursor-grabbing opacity-90 shadow-layer")}
						onPointerDown={({ nativeEvent, button, target, currentTarget }) => {
							// React also passes on presses in popovers and menus of the row.
							const isOwn = currentTarget.contains(target as Element) && !(target as Element).closest(controls);
							if (button === 0 && isOwn) {
								press(item, currentTarget, nativeEvent);
							}
						}}
					>
						{renderItem(item, draggedKey === key)}
					</div>
				);
			})}
		</div>
	);
}
