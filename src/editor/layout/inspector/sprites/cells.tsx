import { useVirtualizer } from "@tanstack/react-virtual";
import type { BaseTexture, SheetCell, SpriteManager } from "korvale";
import { useEffect, useRef, useState } from "react";
import type { SpriteManagerNode } from "../../../../kinds/sprites/sprite-manager-node.ts";
import { getAssetPath } from "../../../../tools/project-configuration.ts";
import { findDrawnCells } from "../../../../tools/sprite/previews.ts";
import { useColumns } from "../../../../ui/use-columns.ts";
import { useRedraw } from "../../../../ui/use-redraw.ts";
import { type SpriteDragPayload, spriteDragType } from "../../../dragged.ts";

/** One cell of a sheet, as large as fits into this many pixels each way. */
export function CellImage({ texture, cell, size }: { texture: BaseTexture | null; cell: SheetCell; size: number }) {
	const path = texture && getAssetPath(texture.name);
	if (!path) {
		return null;
	}
	const scale = size / Math.max(cell.w, cell.h);
	return (
		<span className="relative block overflow-hidden" style={{ width: cell.w * scale, height: cell.h * scale }}>
			<img
				src={path}
				alt=""
				draggable={false}
				className="absolute max-w-none origin-top-left"
				style={{ transform: `scale(${scale}) translate(${-cell.x}px, ${-cell.y}px)` }}
			/>
		</span>
	);
}

type Shown = Pick<SpriteDragPayload, "cellIndex" | "cellRef">;

interface SheetCellsProps {
	node: SpriteManagerNode;
	manager: SpriteManager;
}

const tile = { size: 64, gap: 4 };

/** The cells of a sheet, to be dragged into the viewport. A sheet can have thousands: only rows in view are drawn. */
export function SheetCells({ node, manager }: SheetCellsProps) {
	const cells = useCells(manager);
	const area = useRef<HTMLDivElement>(null);
	const { columns } = useColumns(area, tile);
	const virtualizer = useVirtualizer({
		count: Math.ceil(cells.length / columns),
		getScrollElement: () => area.current,
		estimateSize: () => tile.size,
		gap: tile.gap,
		overscan: 1,
	});
	return (
		<div ref={area} className="max-h-80 overflow-y-auto rounded-md bg-muted/50 p-1">
			<div className="relative" style={{ height: virtualizer.getTotalSize() }}>
				{virtualizer.getVirtualItems().map(({ index, start }) => (
					<div key={index} className="absolute flex" style={{ top: start, gap: tile.gap }}>
						{cells.slice(index * columns, (index + 1) * columns).map((shown) => (
							<Cell key={shown.cellRef ?? shown.cellIndex} node={node} manager={manager} shown={shown} />
						))}
					</div>
				))}
			</div>
		</div>
	);
}

function Cell({ node, manager, shown }: SheetCellsProps & { shown: Shown }) {
	const cell = manager.getCell({ cellIndex: 0, cellRef: "", ...shown });
	const name = shown.cellRef ?? `Cell ${shown.cellIndex}`;
	return (
		cell && (
			<div
				role="img"
				aria-label={name}
				title={name}
				draggable
				className="grid size-16 cursor-grab place-content-center rounded-sm hover:bg-accent"
				onDragStart={(event) => {
					const payload: SpriteDragPayload = { ...shown, spriteNodeId: node.id };
					event.dataTransfer.setData(spriteDragType, JSON.stringify(payload));
				}}
			>
				<CellImage texture={manager.texture} cell={cell} size={60} />
			</div>
		)
	);
}

/** Those of sheets that were shown before. Until a panel that is built anew has looked again, the fields below would move up. */
const lastDrawn = new WeakMap<SpriteManager, number[]>();

/** For an atlas all frames, for other sheets the cells that aren't empty. */
function useCells(manager: SpriteManager): Shown[] {
	const [drawn, setDrawn] = useState(() => lastDrawn.get(manager) ?? []);
	const redraw = useRedraw();
	const { frameNames: names, texture, cellWidth, cellHeight } = manager;
	const path = names || !texture ? null : getAssetPath(texture.name);
	useEffect(() => {
		let isShown = true;
		const show = (cells: number[]) => {
			if (isShown) {
				lastDrawn.set(manager, cells);
				setDrawn(cells);
			}
		};
		if (path) {
			findDrawnCells(path, cellWidth, cellHeight).then(show, () => show([])); // the slot tells of a missing texture
		}
		return () => {
			isShown = false;
		};
	}, [manager, path, cellWidth, cellHeight]);
	// The positions of cells depend on the size of the sheet, which isn't known earlier.
	useEffect(() => {
		const loaded = texture?.internalTexture?.onLoadedObservable;
		const observer = loaded?.addOnce(redraw);
		return () => void (observer && loaded?.remove(observer));
	}, [texture, redraw]);
	return names ? names.map((cellRef) => ({ cellRef })) : drawn.map((cellIndex) => ({ cellIndex }));
}
