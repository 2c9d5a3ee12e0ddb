import { type DragEvent, useState } from "react";
import { toast } from "../ui/toaster.tsx";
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

/** The contents of a drag: paths or ids. Rows of sprites and GUIs are identified by numbers. Empty for drags from elsewhere. */
export function readDragged({ dataTransfer }: Pick<DragEvent, "dataTransfer">, type: string): string[] {
	try {
		const list: unknown = JSON.parse(dataTransfer.getData(type));
		return Array.isArray(list) && list.every((item) => typeof item === "string" || typeof item === "number") ? list.map(String) : [];
	} catch {
		return [];
	}
}

/** Pictures of web pages are no files yet. */
export const tellToSaveFirst = () => toast.info("Save it to a file first. That can be dropped into the assets browser.");

/** Things from outside have to be in the project before anything can use them. */
export function explainForeignDrop({ dataTransfer: { types } }: Pick<DragEvent, "dataTransfer">): void {
	if ([graphNodeDragType, assetsDragType, spriteDragType].some((type) => types.includes(type))) {
		return;
	}
	if (types.includes("text/uri-list")) {
		tellToSaveFirst();
	} else if (types.includes("Files")) {
		toast.info("Drop files into the assets browser first. From there they can be dragged into the scene.");
	}
}

/** Dragging one of several selected files drags them all, whatever their kind. That one and those like it come first. */
export function readDroppedAssets({ layout }: Editor, event: Pick<DragEvent, "dataTransfer">): readonly string[] {
	const dragged = readDragged(event, assetsDragType);
	const { selectedKeys } = layout.assets.state;
	return dragged.length > 0 && dragged.every((path) => selectedKeys.includes(path)) ? [...new Set([...dragged, ...selectedKeys])] : dragged;
}

/**
 * For drop targets: event handlers, and whether something is held over the element. `onDrop` gets the first dropped thing, and
 * all of them.
 */
export function useDropZone(
	type: string,
	onDrop: (dropped: string, all: readonly string[]) => unknown,
	{ onlyOwn = false }: { onlyOwn?: boolean } = {},
) {
	const [isOver, setOver] = useState(false);
	const handlers = {
		onDragOver: (event: DragEvent) => {
			event.preventDefault();
			// A slot inside another drop target handles its drops alone.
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
			} else {
				explainForeignDrop(event);
			}
		},
	};
	return { isOver, handlers };
}
