import type { GraphObject } from "../../graph-object.ts";
import { forEachRow, type GraphTreeNode, type RowId } from "./tree-node.ts";

// Only the flag in each row stores the selection.

/** The selected rows in tree order, one for each object. */
export function getSelectedRows(rows: readonly GraphTreeNode[]): GraphTreeNode[] {
	const byObject = new Map<GraphObject, GraphTreeNode>();
	forEachRow(rows, (row) => {
		if (row.isSelected && !byObject.has(row.nodeData)) {
			byObject.set(row.nodeData, row);
		}
	});
	return [...byObject.values()];
}

type Test = (row: GraphTreeNode) => boolean;

/** A range passes over rows that a search hasn't found: they are only shown because something below them was. */
export function selectByClick(
	rows: readonly GraphTreeNode[],
	clicked: GraphTreeNode,
	keys: { toggle: boolean; range: boolean },
	isFound: Test = () => true,
): void {
	if (keys.toggle) {
		forEachRow(rows, (row) => {
			if (isSame(row, clicked)) {
				row.isSelected = !row.isSelected;
			}
		});
	} else if (keys.range) {
		selectRange(rows, clicked, isFound);
	} else {
		forEachRow(rows, (row) => {
			row.isSelected = isSame(row, clicked);
		});
	}
}

/** An object may have several rows. Its `id` is read last: for ten thousand rows, that would take longer than everything else. */
const isSame = (row: GraphTreeNode, other: GraphTreeNode) => row.nodeData === other.nodeData && row.id === other.id;

/** Selects everything between the first and the last of the selected rows and the given one; nothing is deselected. */
function selectRange(rows: readonly GraphTreeNode[], clicked: GraphTreeNode, isFound: Test) {
	const flat: GraphTreeNode[] = [];
	forEachRow(rows, (row) => flat.push(row));
	const inside = (row: GraphTreeNode) => row.isSelected || isSame(row, clicked);
	const start = flat.findIndex(inside);
	const end = flat.findLastIndex(inside);
	if (start !== end) {
		for (const row of flat.slice(start, end + 1)) {
			row.isSelected ||= isFound(row) || isSame(row, clicked);
		}
	}
}

/** Selects only the rows of an object, and expands them and their ancestors. Returns the id of the row to scroll to. */
export function selectRowsOf(rows: readonly GraphTreeNode[], object: GraphObject, expand = true): RowId | null {
	let selected: RowId | null = null;
	for (const row of rows) {
		row.isSelected = row.nodeData === object && !row.isGroup;
		if (row.isSelected) {
			selected = row.id;
			row.isExpanded ||= expand && "parent" in object; // only nodes have one
		}
		const inside = row.childNodes ? selectRowsOf(row.childNodes, object, expand) : null;
		if (inside !== null) {
			selected = inside;
			row.isExpanded ||= expand;
		}
	}
	return selected;
}

/** Expands the ancestors of the first selected row. Returns its id, to scroll to it. */
export function openWayToSelected(rows: readonly GraphTreeNode[]): RowId | null {
	for (const row of rows) {
		const selected = row.isSelected ? row.id : openWayToSelected(row.childNodes ?? []);
		if (selected !== null) {
			row.isExpanded ||= !row.isSelected;
			return selected;
		}
	}
	return null;
}

/** Adds an object's rows to the selection without expanding anything. Returns the id of the row to scroll to. */
export function addObjectToSelection(rows: readonly GraphTreeNode[], object: GraphObject): RowId | null {
	let selected: RowId | null = null;
	forEachRow(rows, (row) => {
		if (row.nodeData === object && !row.isGroup) {
			row.isSelected = true;
			selected = row.id;
		}
	});
	return selected;
}
