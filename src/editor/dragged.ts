import { type DragEvent, useState } from "react";
import type { Editor } from "./main.tsx";

// What is dragged inside the window, and where it can be dropped.

/** Data type of dragged rows of the scene tree: a JSON list of their ids. */
export const graphNodeDragType = "graph/node";
/** Data type of dragged files of the project: a JSON list of their absolute paths. */
export const assetsDragType = "assets";
/** Data type of a dragged cell of a sprite sheet: a `SpriteDragPayload` as JSON. */
export const spriteDragType = "sprite";

/** One sprite of a sheet: the index of its cell, or the name of its frame in an atlas. */
export interface SpriteDragPayload {
	cellIndex?: number;
	cellRef?: string;
	/** The `id` of the sprite manager node. */
	spriteNodeId: string;
}

/** What a drag carries: paths or ids. Rows of sprites and menus are known by numbers. None for foreign and damaged drags. */
export function readDragged({ dataTransfer }: Pick<DragEvent, "dataTransfer">, type: string): string[] {
	try {
		const list: unknown = JSON.parse(dataTransfer.getData(type));
		return Array.isArray(list) && list.every((item) => typeof item === "string" || typeof item === "number") ? list.map(String) : [];
	} catch {
		return [];
	}
}

/** Of several selected files all are meant, whatever kind the dragged one is of. */
export function readDroppedAssets({ layout }: Editor, event: Pick<DragEvent, "dataTransfer">): readonly string[] {
	const dragged = readDragged(event, assetsDragType);
	const { selectedKeys } = layout.assets.state;
	return dragged.length > 0 && dragged.every((path) => selectedKeys.includes(path)) ? selectedKeys : dragged;
}

/** For an element that takes drops: its handlers, and whether something is held over it. `onDrop` hears of the first thing dropped, and of all. */
export function useDropZone(
	type: string,
	onDrop: (dropped: string, all: readonly string[]) => unknown,
	{ onlyOwn = false }: { onlyOwn?: boolean } = {},
) {
	const [isOver, setOver] = useState(false);
	const handlers = {
		onDragOver: (event: DragEvent) => {
			event.preventDefault();
			// A slot in a zone takes its drops alone.
			event.stopPropagation();
			setOver(!onlyOwn || event.dataTransfer.types.includes(type));
		},
		onDragLeave: () => setOver(false),
		onDrop: (event: DragEvent) => {
			event.preventDefault();
			event.stopPropagation();
			setOver(false);
			const all = readDragged(event, type);
			const [first] = all;
			if (first !== undefined) {
				onDrop(first, all);
			}
		},
	};
	return { isOver, handlers };
}
