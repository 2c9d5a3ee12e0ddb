import { defaultRangeExtractor, useVirtualizer } from "@tanstack/react-virtual";
import { type FolderEntry, paths } from "desktop-shell/page";
import { type KeyboardEvent, type Ref, useImperativeHandle, useLayoutEffect, useRef } from "react";
import { SelectionArea } from "../../../ui/selection-area.tsx";
import { tabRing } from "../../../ui/tab-ring.ts";
import { useColumns } from "../../../ui/use-columns.ts";
import type { EditorAssetsBrowser } from "./assets-browser.tsx";
import { AssetsBrowserItem } from "./item.tsx";
import { selectByKey } from "./selection.ts";

const cellSize = 96;
const gap = 8;
/** Space to start a selection rectangle, beside the handle that divides the panel. */
const margin = 12;

export interface AssetGridHandle {
	/** Brings a cell to the middle of the grid, at once. */
	scrollTo(path: string): void;
	focus(): void;
}

/** Not of a name that is typed, or of the pictures that a file shows. */
export const isOfGrid = ({ target }: KeyboardEvent): boolean => (target as Element).matches("[role=option], [role=listbox]");

function describeEmpty({ gridSearch, hidesFiles }: EditorAssetsBrowser["state"]): string {
	if (gridSearch) {
		return "No file in this folder matches.";
	}
	return hidesFiles ? "This folder only holds generated files. The options above show them." : "This folder is empty.";
}

interface AssetGridProps {
	browser: EditorAssetsBrowser;
	folder: string;
	/** What the search leaves. */
	entries: readonly FolderEntry[];
	ref: Ref<AssetGridHandle>;
}

/** The cells of the browsed folder. Only rows in view are drawn, so ten files and ten thousand cost the same. */
export function AssetGrid({ browser, folder, entries, ref }: AssetGridProps) {
	const area = useRef<HTMLDivElement>(null);
	const { columns, isShown } = useColumns(area, { size: cellSize, gap, margin });
	const awaited = useRef<string>(undefined);
	const { selectedKeys, renamedPath, gridSearch } = browser.state;
	const findRow = (path: string) => Math.floor(entries.findIndex(({ name }) => paths.join(folder, name) === path) / columns);
	const virtualizer = useVirtualizer({
		count: Math.ceil(entries.length / columns),
		getScrollElement: () => area.current,
		estimateSize: () => cellSize + gap,
		paddingStart: margin,
		// The folder's own menu has room below a full row, too.
		paddingEnd: cellSize / 3,
		overscan: 1,
		// A name that is being typed isn't finished when its cell leaves the view.
		rangeExtractor: (range) => {
			const rows = defaultRangeExtractor(range);
			const renamed = renamedPath ? findRow(renamedPath) : -1;
			return renamed < 0 || rows.includes(renamed) ? rows : [...rows, renamed].sort((a, b) => a - b);
		},
	});
	const scrollTo = (path: string) => {
		// In a hidden tab, cells have no positions.
		awaited.current = isShown ? undefined : path;
		const row = findRow(path);
		if (isShown && row >= 0) {
			virtualizer.scrollToIndex(row, { align: "center" });
		}
	};
	// biome-ignore lint/correctness/useExhaustiveDependencies: another folder or search begins at its top
	useLayoutEffect(() => void area.current!.scrollTo({ top: 0 }), [folder, gridSearch]);
	useImperativeHandle(ref, () => ({ focus: () => area.current?.focus({ preventScroll: true }), scrollTo }));
	useLayoutEffect(() => {
		if (isShown && awaited.current) {
			scrollTo(awaited.current);
		}
	});

	const selected = new Set(selectedKeys);
	const selectNext = (event: KeyboardEvent) => {
		const listed = entries.map(({ name }) => paths.join(folder, name));
		const isOwn = !event.ctrlKey && !event.metaKey && !event.altKey && isOfGrid(event);
		const next = isOwn ? selectByKey(selectedKeys, event, listed, columns) : null;
		if (next) {
			event.preventDefault();
			event.stopPropagation();
			area.current!.focus({ preventScroll: true }); // the cell that was clicked may scroll out of view, and end with its focus
			browser.setState({ selectedKeys: next });
			virtualizer.scrollToIndex(Math.floor(listed.indexOf(next.at(-1)!) / columns), { align: "auto" });
		}
	};
	return (
		<SelectionArea
			ref={area}
			role="listbox"
			aria-multiselectable
			aria-label="Assets"
			tabIndex={0}
			className={`h-full ${tabRing}`}
			enabled={renamedPath === null}
			selected={selectedKeys}
			onKeyDown={selectNext}
			onSelect={(keys) => browser.setState({ selectedKeys: keys })}
		>
			{entries.length === 0 && (
				// Not immediately, since a folder that is being read has no entries for a moment.
				<p className="pointer-events-none absolute inset-x-0 top-8 text-center text-muted-foreground animate-in fade-in fill-mode-both delay-300">
					{describeEmpty(browser.state)}
				</p>
			)}
			<div className="relative w-full" style={{ height: virtualizer.getTotalSize() }}>
				{virtualizer.getVirtualItems().flatMap(({ index, start }) =>
					entries.slice(index * columns, (index + 1) * columns).map(({ name, isFolder }, column) => {
						const path = paths.join(folder, name);
						return (
							// Not inside of a row: a cell that moves to another one would be made anew.
							<div key={path} className="absolute" style={{ top: start, left: margin + column * (cellSize + gap) }}>
								<AssetsBrowserItem
									browser={browser}
									path={path}
									isFolder={isFolder}
									isSelected={selected.has(path)}
									isRenaming={renamedPath === path}
								/>
							</div>
						);
					}),
				)}
			</div>
		</SelectionArea>
	);
}
