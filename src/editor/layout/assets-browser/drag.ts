import { getExtension } from "../../../assets/index.ts";

/** When several assets are selected, those with the same extension as the dragged one come along, in the order of selection. */
export function getDraggedAssets(dragged: string, selected: readonly string[]): string[] {
	const extension = getExtension(dragged);
	return selected.includes(dragged) ? selected.filter((path) => getExtension(path) === extension) : [dragged];
}
