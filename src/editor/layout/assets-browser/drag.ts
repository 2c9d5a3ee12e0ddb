import { getExtension } from "../../../assets/index.ts";

/** Of several selected assets those go along that end like the dragged one, in the order in which they were selected. */
export function getDraggedAssets(dragged: string, selected: readonly string[]): string[] {
	const extension = getExtension(dragged);
	return selected.includes(dragged) ? selected.filter((path) => getExtension(path) === extension) : [dragged];
}
