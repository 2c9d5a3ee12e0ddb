/*
 * Builds a searchable menu whose list is driven from its search field. `Command` holds the query
 * and the id of the active row in a context; the field writes the query and forwards its keys
 * through a shared ref, which `CommandList` fills with its handler. The list turns its children
 * into plain data, filters and orders them into flat rows, and lets a virtualizer draw those in
 * view. The id of the selected row then goes back to the field, so the focus can stay there while
 * screen readers follow the selection.
 */
import { useVirtualizer } from "@tanstack/react-virtual";
import { Search } from "lucide-react";
import {
	type ComponentProps,
	createContext,
	Fragment,
	isValidElement,
	type KeyboardEvent,
	type ReactNode,
	useContext,
	useId,
	useLayoutEffect,
	useMemo,
	useRef,
	useState,
} from "react";
import { cn } from "./class-names.ts";
import { Dialog, DialogContent, DialogTitle } from "./dialog.tsx";
import { readElementText } from "./element-text.ts";
import { styled } from "./styled.tsx";
import { filterByText } from "./text-match.ts";

/*
 * A search field above a list of entries in groups:
 *
 *     <Command>
 *         <CommandInput />
 *         <CommandList>
 *             <CommandEmpty>…</CommandEmpty>
 *             <CommandGroup heading="Scene"><CommandItem onSelect={…}>Add Box</CommandItem></CommandGroup>
 *         </CommandList>
 *     </Command>
 *
 * The list reads groups and items as data and only draws the visible rows, so thousands of entries open and filter immediately.
 * They must be direct children (fragments and arrays are fine), not inside of other components.
 */

interface CommandState {
	query: string;
	setQuery: (query: string) => void;
	/** Keys of the search field that move the selection in the list. */
	onKey: { current: (event: KeyboardEvent) => void };
	listId: string;
	/**
	 * DOM id of the selected row. The list sets it and the field announces it; undefined when
	 * nothing can be selected.
	 */
	activeId: string | undefined;
	setActiveId: (id: string | undefined) => void;
	startAt?: string;
}

const CommandContext = createContext<CommandState | null>(null);

function useCommand(): CommandState {
	const state = useContext(CommandContext);
	if (!state) {
		throw new Error("The parts of a command menu belong inside <Command>.");
	}
	return state;
}

/** `startAt`: the value of the entry that is selected at first. */
export function Command({ startAt, className, ...props }: ComponentProps<"div"> & { startAt?: string }) {
	const [query, setQuery] = useState("");
	const [activeId, setActiveId] = useState<string>();
	// A ref rather than state: the list puts a new handler into it with each render, and the field
	// needn't render again for that. Until a list exists, keys do nothing here.
	const onKey = useRef<CommandState["onKey"]["current"]>(() => {});
	const listId = useId();
	// The setters and the ref keep their identity, so the context only changes with the values
	// listed as dependencies.
	const state = useMemo(() => ({ query, setQuery, onKey, listId, activeId, setActiveId, startAt }), [query, activeId, listId, startAt]);
	return (
		<CommandContext.Provider value={state}>
			<div {...props} className={cn("flex min-h-0 w-full flex-col", className)} />
		</CommandContext.Provider>
	);
}

/** The search text, for use inside of the menu. */
export const CommandQuery = (): ReactNode => useCommand().query;

export function CommandDialog({
	title = "Commands",
	children,
	...props
}: ComponentProps<typeof Dialog> & { title?: string; children: ReactNode }) {
	return (
		<Dialog {...props}>
			<DialogContent showCloseButton={false} className="top-[18vh] max-w-[min(36rem,95vw)] translate-y-0 gap-0 overflow-hidden p-0">
				<DialogTitle className="sr-only">{title}</DialogTitle>
				<Command>{children}</Command>
			</DialogContent>
		</Dialog>
	);
}

export function CommandInput({ className, ...props }: Omit<ComponentProps<"input">, "value" | "onChange">) {
	// The caller's properties are applied before value and handlers, so an `onKeyDown` passed in
	// is replaced by the list's.
	const { query, setQuery, onKey, listId, activeId } = useCommand();
	return (
		<div className="flex h-9 shrink-0 items-center gap-2 border-b px-3">
			<Search className="size-4 shrink-0 text-muted-foreground" />
			<input
				autoFocus
				role="combobox"
				aria-expanded
				aria-controls={listId}
				aria-activedescendant={activeId}
				aria-autocomplete="list"
				autoComplete="off"
				spellCheck={false}
				{...props}
				value={query}
				onChange={(event) => setQuery(event.target.value)}
				onKeyDown={(event) => onKey.current(event)}
				className={cn("h-full w-full bg-transparent outline-none", className)}
			/>
		</div>
	);
}

export interface CommandItemProps {
	/** Passed to `onSelect` unchanged. */
	value?: string;
	/** The search uses these instead of the visible text. */
	keywords?: string[];
	disabled?: boolean;
	onSelect?: (value: string) => void;
	className?: string;
	children?: ReactNode;
}

export interface CommandGroupProps {
	heading?: ReactNode;
	children?: ReactNode;
}

// The list reads their properties; they are never rendered themselves.
export const CommandItem = (_: CommandItemProps): ReactNode => null;
export const CommandGroup = (_: CommandGroupProps): ReactNode => null;
/** Shown when no entry matches. */
export const CommandEmpty = (_: { children?: ReactNode }): ReactNode => null;
export const CommandSeparator = (): ReactNode => null;
export const CommandShortcut = styled("span", "ml-auto text-xs tracking-wide text-muted-foreground");

interface Entry {
	/**
	 * Also the DOM id of the row, and its React key.
	 */
	id: string;
	text: string;
	props: CommandItemProps;
}

interface Group {
	heading?: ReactNode;
	hasLine?: boolean;
	entries: Entry[];
}

interface Content {
	groups: Group[];
	empty?: ReactNode;
}

/**
 * Walks arrays, fragments and groups, and collects what it finds as data. Other elements, strings
 * and null are skipped, since a component's output can't be known without rendering it.
 */
function readContent(children: ReactNode, listId: string): Content {
	const content: Content = { groups: [{ entries: [] }] };
	let count = 0;
	const visit = (node: ReactNode, group: Group) => {
		if (Array.isArray(node)) {
			for (const child of node) {
				visit(child, group);
			}
			return;
		}
		if (!isValidElement<CommandItemProps & CommandGroupProps>(node)) {
			return;
		}
		const { type, props } = node;
		if (type === CommandItem) {
			// The number counts through all groups, so ids are unique within the list and don't
			// change while filtering. Keywords replace the visible text for the search; without
			// either, `value` is used, so an entry with only an icon and the value "box" is found
			// as "box".
			group.entries.push({
				id: `${listId}-${count++}`,
				text: props.keywords?.join(" ") ?? (readElementText(props.children).trim() || props.value || ""), // an icon leaves a space
				props,
			});
		} else if (type === CommandGroup) {
			const inner: Group = { heading: props.heading, entries: [] };
			content.groups.push(inner);
			visit(props.children, inner);
			content.groups.push({ entries: [] });
		} else if (type === CommandEmpty) {
			content.empty = props.children;
		} else if (type === CommandSeparator) {
			content.groups.push({ hasLine: true, entries: [] });
		} else if (type === Fragment) {
			visit(props.children, group);
		}
	};
	visit(children, content.groups[0]!);
	return content;
}

type Row = { heading: ReactNode } | { hasLine: true } | Entry;

/**
 * Only entries have `props`; headings and lines don't, which is how the three kinds of row are
 * told apart.
 */
const isEntry = (row: Row | undefined): row is Entry => row !== undefined && "props" in row;
const isChoosable = (row: Row | undefined): row is Entry => isEntry(row) && !row.props.disabled;

/** The best match comes first, in its group and with it. Among equal ones, groups keep their order. */
function listRows(groups: Group[], query: string): Row[] {
	const results = groups.map((group) => ({ ...group, found: filterByText(group.entries, query, ({ text }) => text) }));
	// Only the first match of each group competes, and filtering these once more ranks them
	// against each other: three groups give at most three candidates. This relies on
	// `filterByText` putting the best match first.
	const [best] = query
		? filterByText(
				results.flatMap(({ found }) => found.slice(0, 1)),
				query,
				({ text }) => text,
			)
		: [];
	// Compared by identity, as two entries may have the same text. Without a query there is no
	// best one, so the groups stay in their given order.
	const first = results.filter(({ found }) => best && found[0] === best);
	return [...first, ...results.filter((group) => !first.includes(group))].flatMap(({ heading, hasLine, found }): Row[] => {
		// A heading appears only above entries that were found, and lines vanish during a search,
		// where they would separate nothing meaningful.
		const shown = found.length > 0 || hasLine;
		return [...(hasLine && !query ? [{ hasLine }] : []), ...(shown && heading ? [{ heading }] : []), ...found];
	});
}

export function CommandList({ className, children }: { className?: string; children?: ReactNode }) {
	const { query, onKey, listId, setActiveId, startAt } = useCommand();
	const scroller = useRef<HTMLDivElement>(null);
	const content = useMemo(() => readContent(children, listId), [children, listId]);
	const rows = useMemo(() => listRows(content.groups, query), [content, query]);
	// `startAt` is read only once, when the list appears. If no entry has that value the index is
	// -1, which later falls back to the first choosable row.
	const [active, setActive] = useState(() => rows.findIndex((row) => isEntry(row) && startAt !== undefined && row.props.value === startAt));
	const virtualizer = useVirtualizer({
		count: rows.length,
		getScrollElement: () => scroller.current,
		// Estimates until a row is measured: a line is 1 pixel with margins of 4 above and below,
		// so 9, and an entry is at least 26 high.
		estimateSize: (index) => ("hasLine" in rows[index]! ? 9 : 26),
		overscan: 6,
	});

	// The stored index may be -1, or point at a heading, a disabled entry or beyond the end after
	// the rows have changed. Then the first choosable row counts as selected; if there is none,
	// the index is -1 and `activeRow` is undefined.
	const activeIndex = isChoosable(rows[active]) ? active : rows.findIndex(isChoosable);
	const activeRow = rows[activeIndex];

	// When the text changes, the best match is selected.
	const [lastQuery, setLastQuery] = useState(query);
	// Setting state while rendering makes React start over before anything is drawn, so the old
	// index never shows on the new rows. -1 then selects the first choosable row, which is the
	// best match unless that one is disabled.
	if (lastQuery !== query) {
		setLastQuery(query);
		setActive(-1);
	}
	// biome-ignore lint/correctness/useExhaustiveDependencies: only opening and typing scroll; keys do it themselves
	useLayoutEffect(() => {
		// At first this centres the entry of `startAt`. Once something was typed and removed again
		// the index is -1, so the list goes back to its top.
		if (query === "" && active > 0) {
			virtualizer.scrollToIndex(active, { align: "center" });
		} else {
			virtualizer.scrollToOffset(0);
		}
	}, [query]);
	// Runs after each render, as the active row can change with the query, the children or the
	// keys. Setting the same id again causes no further render, so this doesn't loop.
	useLayoutEffect(() => setActiveId(isEntry(activeRow) ? activeRow.id : undefined));

	// Headings and disabled entries are ignored, by click as well as by Enter. An entry without a
	// `value` hands over its search text.
	const choose = (row: Row | undefined) => isChoosable(row) && row.props.onSelect?.(row.props.value ?? row.text);
	const move = (steps: number) => {
		const direction = Math.sign(steps);
		// Keeps the target inside the list: with 8 rows, PageDown from row 3 aims at 13 and gets
		// 7.
		let target = Math.min(rows.length - 1, Math.max(0, activeIndex + steps));
		// Steps over headings, lines and disabled entries: ArrowDown from 3 with a heading at 4
		// lands on 5. Running past an end gives undefined, which stops the loop and leaves the
		// selection as it was.
		while (rows[target] && !isChoosable(rows[target])) {
			target += direction;
		}
		// The first heading scrolls into view with the first entry.
		if (isChoosable(rows[target])) {
			setActive(target);
			virtualizer.scrollToIndex(rows.slice(0, target).some(isChoosable) ? target : 0, { align: "auto" });
		}
	};
	const steps: Record<string, number> = { ArrowDown: 1, ArrowUp: -1, PageDown: 10, PageUp: -10 };
	// Replaced with each render, so that the handler sees the current rows and selection.
	onKey.current = (event) => {
		// While an input method composes a character, Enter and the arrows belong to it and must
		// not choose an entry.
		if (event.nativeEvent.isComposing) {
			return;
		}
		if (Object.hasOwn(steps, event.key)) {
			// Otherwise the arrow keys would also move the caret in the search field.
			event.preventDefault();
			move(steps[event.key]!);
		} else if (event.key === "Enter" && activeRow) {
			event.preventDefault();
			choose(activeRow);
		}
	};

	const renderRow = (row: Row, index: number) => {
		if ("hasLine" in row) {
			return <div className="my-1 h-px bg-border" />;
		}
		if (!isEntry(row)) {
			return <div className="px-2 pt-1.5 pb-1 text-xs font-medium text-muted-foreground">{row.heading}</div>;
		}
		// The selection follows movements of the pointer, not its mere position, so rows that
		// scroll beneath a resting pointer don't take it from the keyboard. The row is focusable
		// by script and click, but left out of the Tab order.
		return (
			<div
				id={row.id}
				role="option"
				tabIndex={-1}
				aria-selected={index === activeIndex}
				aria-disabled={row.props.disabled}
				onPointerMove={() => isChoosable(row) && index !== activeIndex && setActive(index)}
				onClick={() => choose(row)}
				className={cn(
					"flex min-h-[26px] cursor-default items-center gap-2 rounded-md px-2 py-1 aria-disabled:opacity-45 aria-selected:bg-accent [&_svg:not([class*='size-'])]:size-4 [&_svg]:shrink-0",
					row.props.className,
				)}
			>
				{row.props.children}
			</div>
		);
	};

	return (
		<div ref={scroller} id={listId} role="listbox" className={cn("max-h-80 overflow-y-auto overflow-x-hidden p-1", className)}>
			{rows.length === 0 && <div className="py-6 text-center text-muted-foreground">{content.empty}</div>}
			<div className="relative" style={{ height: virtualizer.getTotalSize() }}>
				{virtualizer.getVirtualItems().map(({ index, start }) => {
					const row = rows[index]!;
					// Rows are placed by their offset inside a box as high as the whole list,
					// which keeps the scroll bar right although few rows exist. `data-index` tells
					// the virtualizer which row it measures, and `flow-root` keeps the margins of
					// a line inside the measured height. Keys by id let an entry keep its element
					// when filtering moves it.
					return (
						<div
							key={isEntry(row) ? row.id : index}
							data-index={index}
							ref={virtualizer.measureElement}
							className="absolute flow-root w-full"
							style={{ transform: `translateY(${start}px)` }}
						>
							{renderRow(row, index)}
						</div>
					);
				})}
			</div>
		</div>
	);
}
