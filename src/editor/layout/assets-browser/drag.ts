import { getExtension, isAsset } from "../../../assets/index.ts";

/**
 * When several assets are selected, those with the same extension as the dragged one come along. The dragged one is the first, since
 * most slots take only that. Scripts keep the order in which they were selected, since they run in it.
 */
export function getDraggedAssets(dragged: string, selected: readonly string[]): string[] {
	const extension = getExtension(dragged);
	const alike = selected.includes(dragged) ? selected.filter((path) => getExtension(path) === extension) : [];
	return isAsset(dragged, "typescript") && alike.length > 0 ? alike : [...new Set([dragged, ...alike])];
}
