import { getExtension } from "./asset-kinds.tsx";

/** Data type of dragged assets: a JSON list of their absolute paths, never empty. Whoever takes one file takes the first. */
export const assetsDragType = "assets";

/** Of several selected assets those go along that end like the dragged one, in the order in which they were selected. */
export function getDraggedAssets(dragged: string, selected: readonly string[]): string[] {
	const extension = getExtension(dragged);
	return selected.includes(dragged) ? selected.filter((path) => getExtension(path) === extension) : [dragged];
}

/** The dragged paths, at the drop: before it, only the types of a drag can be read. Null when it carries no assets. */
export function readDraggedAssets(data: DataTransfer): string[] | null {
	try {
		const dragged: unknown = JSON.parse(data.getData(assetsDragType));
		return Array.isArray(dragged) && dragged.every((path) => typeof path === "string") ? dragged : null;
	} catch {
		return null;
	}
}
