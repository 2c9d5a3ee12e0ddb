import type { Breath } from "../../../tools/breath.ts";

/** A folder of the project. */
export interface AssetsTreeNode {
	/** Its path in the project; "/" for the project itself. */
	id: string;
	name: string;
	childNodes?: AssetsTreeNode[];
	isSelected?: boolean;
	isExpanded?: boolean;
}

interface Place {
	node: AssetsTreeNode;
	parent?: Place;
	/** The search found it or a folder above it. */
	isFound: boolean;
	isListed: boolean;
}

/** Found there, a folder doesn't open the way to it: nobody looks for his own files in these. */
const isAside = (path: string) => /^(public|node_modules|editor-generated_)/.test(path);

/** Drawn faintly: made by programs, not by the user. */
export const isFaint = (path: string): boolean => /^(public|node_modules|assets\/editor-generated_)/.test(path);

interface FolderTreeOptions {
	search: string;
	/** Folders that are open; what the search opens joins them. */
	expanded: Set<string>;
	/** Left out with all that it holds. */
	hidden: string;
	breath: Breath;
}

/**
 * Builds the tree of all folders that the search finds, with what lies below and above them. `folders` are paths in the
 * project, each behind the one that holds it.
 */
export async function buildFolderTree(
	folders: readonly string[],
	{ search, expanded, hidden, breath }: FolderTreeOptions,
): Promise<AssetsTreeNode[]> {
	const wanted = search.toLowerCase();
	const roots: AssetsTreeNode[] = [];
	const places = new Map<string, Place>();
	const list = (place: Place | undefined) => {
		if (place && !place.isListed) {
			place.isListed = true;
			list(place.parent);
			const siblings = place.parent ? (place.parent.node.childNodes ??= []) : roots;
			siblings.push(place.node);
		}
	};
	for (const [index, id] of folders.entries()) {
		if (index % 100 === 0) {
			await breath.take();
		}
		const end = id.lastIndexOf("/");
		const name = id.slice(end + 1);
		const parent = places.get(id.slice(0, Math.max(0, end)));
		if (id === hidden || (end > 0 && !parent)) {
			continue;
		}
		const isHit = wanted !== "" && name.toLowerCase().includes(wanted);
		const place: Place = { node: { id, name }, parent, isFound: wanted === "" || isHit || (parent?.isFound ?? false), isListed: false };
		places.set(id, place);
		if (place.isFound) {
			list(place);
		}
		for (let above = isHit && !isAside(id) ? parent : undefined; above; above = above.parent) {
			expanded.add(above.node.id);
		}
	}
	for (const id of expanded) {
		const place = places.get(id);
		if (place) {
			place.node.isExpanded = true;
		}
	}
	return roots;
}
