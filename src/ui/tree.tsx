import { useVirtualizer } from "@tanstack/react-virtual";
import { ChevronRight } from "lucide-react";
import { type KeyboardEvent, type MouseEvent, type ReactNode, type Ref, useId, useImperativeHandle, useRef } from "react";
import { cn } from "./class-names.ts";
import { tabRing } from "./tab-ring.ts";

/** What the tree needs to know about a row. The rest is defined by the parent component. */
export interface TreeRow<Row> {
	isSelected?: boolean;
	isExpanded?: boolean;
	/** Shows the arrow even without children, or hides it when false. Default: depends on the children. */
	hasCaret?: boolean;
	childNodes?: readonly Row[];
}

export interface TreeHandle {
	/** Scrolls a row into view, to the centre unless it is already visible. Does nothing if it is inside of a collapsed row. */
	scrollTo(id: string | number): void;
	/** In pixels. */
	scrollTop: number;
}

type RowEvent = Pick<MouseEvent | KeyboardEvent, "ctrlKey" | "metaKey" | "shiftKey" | "altKey">;

const plainPress: RowEvent = { ctrlKey: false, metaKey: false, shiftKey: false, altKey: false };

export interface TreeProps<Row extends TreeRow<Row>> {
	rows: readonly Row[];
	getId: (row: Row) => string | number;
	renderIcon?: (row: Row) => ReactNode;
	renderLabel: (row: Row) => ReactNode;
	/** The arrow was clicked. The parent component decides whether the row expands, by `isExpanded`. */
	onToggle?: (row: Row) => void;
	/** Called before the click, and also if there is no click. */
	onPress?: (row: Row) => void;
	onClick?: (row: Row, event: RowEvent) => void;
	onDoubleClick?: (row: Row, event: RowEvent) => void;
	onContextMenu?: (row: Row, event: RowEvent) => void;
	/** Shift with the arrow keys has selected exactly these rows. The last one is where the selection ends. */
	onSpan?: (rows: Row[], reached: Row) => void;
	/** Arrow keys that mean something else to the parent component. */
	leavesKey?: (event: RowEvent) => boolean;
	/** Fills the empty space below the rows. */
	footer?: ReactNode;
	className?: string;
	ref?: Ref<TreeHandle>;
}

/** All visible rows, from top to bottom, with their depth. */
interface ShownRows<Row> {
	rows: Row[];
	depths: number[];
	deepest: number;
}

const rowHeight = 22;
const indent = 14;
/** Pixels for arrow, icon and the beginning of a name. If there is less space beside the indentation, the tree scrolls horizontally. */
const minRowWidth = 140;

/** The tree is rendered after every click. Creating an object for each of ten thousand rows would be noticeable. */
export function listShown<Row extends TreeRow<Row>>(
	rows: readonly Row[],
	depth = 0,
	shown: ShownRows<Row> = { rows: [], depths: [], deepest: 0 },
): ShownRows<Row> {
	shown.deepest = Math.max(shown.deepest, depth);
	for (const row of rows) {
		shown.rows.push(row);
		shown.depths.push(depth);
		if (row.isExpanded && row.childNodes) {
			listShown(row.childNodes, depth + 1, shown);
		}
	}
	return shown;
}

/** Only draws the visible rows, so ten thousand rows are as fast as ten. */
export function Tree<Row extends TreeRow<Row>>(props: TreeProps<Row>) {
	const { rows, getId, footer, className, ref } = props;
	const scroller = useRef<HTMLDivElement>(null);
	const { rows: shown, depths, deepest } = listShown(rows);
	const virtualizer = useVirtualizer({
		count: shown.length,
		getScrollElement: () => scroller.current,
		estimateSize: () => rowHeight,
		overscan: 8,
	});

	const scrollToIndex = (index: number, align: "auto" | "center") => index >= 0 && virtualizer.scrollToIndex(index, { align });
	useImperativeHandle(ref, () => ({
		scrollTo: (id) => {
			const index = shown.findIndex((row) => getId(row) === id);
			const view = scroller.current;
			if (index < 0 || !view) {
				return;
			}
			if (index * rowHeight < view.scrollTop || (index + 1) * rowHeight > view.scrollTop + view.clientHeight) {
				scrollToIndex(index, "center");
			}
			const left = depths[index]! * indent;
			view.scrollLeft = Math.min(left, Math.max(view.scrollLeft, left + minRowWidth - view.clientWidth));
		},
		get scrollTop() {
			return scroller.current?.scrollTop ?? 0;
		},
		set scrollTop(top) {
			scroller.current?.scrollTo({ top });
		},
	}));

	/** An object may have several rows. If two had the same key, one would stay on the screen for ever. */
	const keys = new Set<string | number>();
	const takeKey = (id: string | number, index: number) => {
		const key = keys.has(id) ? `${id} ${index}` : id;
		keys.add(key);
		return key;
	};

	/** The rows where the user's selection starts and ends. */
	const span = useRef<{ start?: string | number; end?: string | number }>({});
	/** The row above the first selected one. When the selected rows have been removed, the arrow keys go on from there. */
	const above = useRef<string | number>(undefined);
	const firstSelected = shown.findIndex((row) => row.isSelected);
	if (firstSelected >= 0) {
		above.current = firstSelected > 0 ? getId(shown[firstSelected - 1]!) : undefined;
	}
	const findRowIndex = (id: string | number | undefined) => shown.findIndex((row) => row.isSelected && getId(row) === id);

	const click = (row: Row, event: RowEvent) => {
		const id = getId(row);
		span.current = { start: event.shiftKey ? span.current.start : id, end: id };
		props.onClick?.(row, event);
	};

	const handleKey = (event: KeyboardEvent) => {
		const reached = findRowIndex(span.current.end);
		// Other code may have selected another row since.
		const place = reached < 0 ? shown.findLastIndex((row) => row.isSelected) : reached;
		const current = shown[place];
		const gap = place < 0 ? shown.findIndex((row) => getId(row) === above.current) : -1;
		const [up, down] = gap < 0 ? [place - 1, place + 1] : [gap, gap + 1];
		const next = { ArrowUp: up, ArrowDown: down, Home: 0, End: shown.length - 1 }[event.key];
		const target = next !== undefined && next !== place ? shown[next] : undefined;
		const toggles = current?.childNodes?.length && event.key === (current.isExpanded ? "ArrowLeft" : "ArrowRight");
		if (event.target !== scroller.current || (!target && !toggles) || props.leavesKey?.(event)) {
			return;
		}
		event.preventDefault();
		event.stopPropagation();
		if (target) {
			const start = findRowIndex(span.current.start);
			if (event.shiftKey && props.onSpan && current) {
				const from = start < 0 ? place : start;
				const rows = shown.slice(Math.min(from, next!), Math.max(from, next!) + 1);
				span.current = { start: getId(shown[from]!), end: getId(target) };
				props.onSpan(rows, target);
			} else {
				// Without a selection, there is nothing to extend.
				click(target, current ? event : plainPress);
			}
			scrollToIndex(next!, "auto");
		} else if (current) {
			props.onToggle?.(current);
		}
	};

	return (
		<div
			ref={scroller}
			role="tree"
			tabIndex={0}
			aria-multiselectable
			onKeyDown={handleKey}
			className={cn("flex h-full w-full flex-col overflow-auto", tabRing, className)}
		>
			<div className="relative w-full shrink-0" style={{ height: virtualizer.getTotalSize(), minWidth: deepest * indent + minRowWidth }}>
				{virtualizer.getVirtualItems().map(({ index, start }) => {
					const row = shown[index]!;
					return (
						<RowView key={takeKey(getId(row), index)} row={row} depth={depths[index]!} top={start} tree={{ ...props, onClick: click }} />
					);
				})}
			</div>
			{footer}
		</div>
	);
}

interface RowViewProps<Row extends TreeRow<Row>> {
	row: Row;
	depth: number;
	top: number;
	tree: TreeProps<Row>;
}

function RowView<Row extends TreeRow<Row>>({ row, depth, top, tree }: RowViewProps<Row>) {
	const hasCaret = row.hasCaret ?? Boolean(row.childNodes?.length);
	const labelId = useId();
	// Menus and dialogs of a row are elsewhere in the DOM, but React passes on their events here.
	const own = (handler?: (row: Row, event: RowEvent) => void) => (event: MouseEvent) => {
		if (event.currentTarget.contains(event.target as Element)) {
			handler?.(row, event);
		}
	};
	return (
		<div
			role="treeitem"
			aria-labelledby={labelId}
			aria-level={depth + 1}
			aria-selected={row.isSelected ?? false}
			aria-expanded={hasCaret ? (row.isExpanded ?? false) : undefined}
			className={cn(
				"absolute flex w-full cursor-default items-center gap-1 rounded-sm pr-1",
				row.isSelected ? "bg-selected" : "hover:bg-accent/60",
			)}
			style={{ top, height: rowHeight, paddingLeft: 2 + depth * indent }}
			onPointerDown={own(tree.onPress)}
			onClick={own(tree.onClick)}
			onDoubleClick={own(tree.onDoubleClick)}
			onContextMenu={own(tree.onContextMenu)}
		>
			<button
				type="button"
				tabIndex={-1}
				aria-label={row.isExpanded ? "Collapse" : "Expand"}
				className={cn("grid size-4 shrink-0 place-content-center text-muted-foreground hover:text-foreground", !hasCaret && "invisible")}
				onClick={(event) => {
					event.stopPropagation();
					event.currentTarget.closest<HTMLElement>("[role=tree]")!.focus({ preventScroll: true }); // for its keys
					tree.onToggle?.(row);
				}}
				onDoubleClick={(event) => event.stopPropagation()}
			>
				<ChevronRight className={cn("size-3.5 transition-transform", row.isExpanded && "rotate-90")} />
			</button>
			{tree.renderIcon?.(row)}
			<div id={labelId} className="flex h-full min-w-0 grow items-center [&>*]:min-w-0 [&>*]:grow">
				{tree.renderLabel(row)}
			</div>
		</div>
	);
}
