import { type ComponentProps, type RefObject, useRef, useState } from "react";
import { cn } from "./class-names.ts";

export interface SelectionAreaProps extends Omit<ComponentProps<"div">, "onSelect" | "ref"> {
	/** The scrolling element. */
	ref?: RefObject<HTMLDivElement | null>;
	/** Disables the selection. */
	enabled?: boolean;
	/** With Ctrl, Cmd or Shift, the rectangle adds to these. */
	selected?: readonly string[];
	/** Called with the keys of the covered cells when they change, and with none after a click on empty space. */
	onSelect: (keys: string[]) => void;
}

interface Box {
	left: number;
	top: number;
	right: number;
	bottom: number;
}

interface Gesture {
	x: number;
	y: number;
	/** The rectangle itself must not enlarge the content. */
	width: number;
	height: number;
	/** Cells are added and removed while the grid scrolls. Their last positions are kept. */
	cells: Map<string, Box>;
	reported: string;
	/** Cells that were selected before and stay so. */
	kept: readonly string[];
}

const overlaps = (a: Box, b: Box) => a.left < b.right && a.right > b.left && a.top < b.bottom && a.bottom > b.top;

/**
 * A scrolling grid in which the user can drag a rectangle, beginning on empty space, to select the cells that it covers. Each
 * cell has its key in `data-selectable-key`.
 */
export function SelectionArea({ ref, enabled = true, selected = [], onSelect, className, children, ...props }: SelectionAreaProps) {
	const ownArea = useRef<HTMLDivElement>(null);
	const area = ref ?? ownArea;
	const gesture = useRef<Gesture | null>(null);
	const pointer = useRef({ x: 0, y: 0 });
	const [box, setBox] = useState<Box>();

	/** Converts window coordinates to those of the scrolled content. */
	const toContent = (x: number, y: number) => {
		const { left, top } = area.current!.getBoundingClientRect();
		return { x: x - left + area.current!.scrollLeft, y: y - top + area.current!.scrollTop };
	};

	const update = () => {
		const current = gesture.current;
		if (!current) {
			return;
		}
		const { x: beside, y: below } = toContent(pointer.current.x, pointer.current.y);
		const x = Math.max(0, Math.min(beside, current.width));
		const y = Math.max(0, Math.min(below, current.height));
		const next = {
			left: Math.min(x, current.x),
			top: Math.min(y, current.y),
			right: Math.max(x, current.x),
			bottom: Math.max(y, current.y),
		};
		for (const cell of area.current!.querySelectorAll<HTMLElement>("[data-selectable-key]")) {
			const rect = cell.getBoundingClientRect();
			const from = toContent(rect.left, rect.top);
			current.cells.set(cell.dataset.selectableKey!, {
				left: from.x,
				top: from.y,
				right: from.x + rect.width,
				bottom: from.y + rect.height,
			});
		}
		const keys = [...current.cells].filter(([, cell]) => overlaps(cell, next)).map(([key]) => key);
		if (keys.join("\n") !== current.reported) {
			current.reported = keys.join("\n");
			onSelect([...new Set([...current.kept, ...keys])]);
		}
		setBox(next);
	};

	/** Beyond the upper or lower edge, the content scrolls: faster with a larger distance. */
	const scrollAlong = () => {
		if (!gesture.current || !area.current) {
			return;
		}
		const { top, bottom } = area.current.getBoundingClientRect();
		const beyond = Math.min(0, pointer.current.y - top) + Math.max(0, pointer.current.y - bottom);
		if (beyond !== 0) {
			area.current.scrollTop += Math.sign(beyond) * Math.min(40, 2 + Math.abs(beyond) / 4);
		}
		requestAnimationFrame(scrollAlong);
	};

	const end = () => {
		gesture.current = null;
		setBox(undefined);
	};

	return (
		<div
			{...props}
			ref={area}
			className={cn("relative overflow-auto", className)}
			onScroll={update}
			onPointerDown={(event) => {
				const element = event.currentTarget;
				const onScrollbar = event.nativeEvent.offsetX > element.clientWidth && event.target === element;
				// Near a handle between panels, the press is meant for the handle.
				const isTaken = event.defaultPrevented || !element.contains(event.target as Element); // the latter: in a popover of a cell
				if (
					!enabled ||
					event.button !== 0 ||
					onScrollbar ||
					isTaken ||
					(event.target as Element).closest("[data-selectable-key], button, input")
				) {
					return;
				}
				element.setPointerCapture(event.pointerId);
				pointer.current = { x: event.clientX, y: event.clientY };
				const kept = event.ctrlKey || event.metaKey || event.shiftKey ? selected : [];
				gesture.current = {
					...toContent(event.clientX, event.clientY),
					width: element.scrollWidth,
					height: element.scrollHeight,
					cells: new Map(),
					reported: "",
					kept,
				};
				onSelect([...kept]);
				scrollAlong();
			}}
			onPointerMove={(event) => {
				pointer.current = { x: event.clientX, y: event.clientY };
				update();
			}}
			// Selected text below the press would be dragged instead.
			onDragStart={(event) => gesture.current && event.preventDefault()}
			onPointerUp={end}
			onPointerCancel={end}
		>
			{children}
			{box && (
				<div
					className="pointer-events-none absolute z-10 rounded-sm border border-ring bg-ring/15"
					style={{ left: box.left, top: box.top, width: box.right - box.left, height: box.bottom - box.top }}
				/>
			)}
		</div>
	);
}
