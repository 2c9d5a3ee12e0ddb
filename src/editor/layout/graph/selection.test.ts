/*
 * Checks how clicks, ranges and selections made from elsewhere change the flags in a small tree of
 * rows. Each test works on fresh rows, since the selection lives in the rows themselves. Where a
 * test reads it back as a string, the ids are joined in tree order, so "abcde" is the whole tree.
 */
import { expect, test } from "vitest";
import type { GraphObject } from "../../graph-object.ts";
import { addObjectToSelection, getSelectedRows, openWayToSelected, selectByClick, selectRowsOf } from "./selection.ts";
import { forEachRow, GraphTreeNode, sceneRowId } from "./tree-node.ts";

/** "a(b c(d)) e" → rows with these ids; objects know their parents. */
function createRows(): GraphTreeNode[] {
	const row = (id: string, parent: GraphObject | null, ...children: string[]): GraphTreeNode => {
		// Even a null parent is stored as a key, since selectRowsOf looks for one with `in` before
		// it expands the object's own row.
		const nodeData = { id, name: id, uniqueId: 0, parent } as unknown as GraphObject;
		const created = new GraphTreeNode(nodeData);
		// Only c passes a child on. Rows without children get an empty array here, not an absent
		// one, so hasCaret is true for them as well.
		created.childNodes = children.map((child) => row(child, nodeData, ...(child === "c" ? ["d"] : [])));
		return created;
	};
	return [row("a", null, "b", "c"), row("e", null)];
}

const selectedIds = (rows: GraphTreeNode[]) =>
	getSelectedRows(rows)
		.map((row) => row.id)
		.join("");

function findRow(rows: GraphTreeNode[], id: string): GraphTreeNode {
	let found: GraphTreeNode | undefined;
	forEachRow(rows, (row) => {
		// forEachRow can't be stopped early, so the last match would win; ids are unique in these
		// rows.
		found = row.id === id ? row : found;
	});
	return found!;
}

// In the last case, start and end of the range both fall on the clicked row at index 1, so
// selectRange leaves everything as it was.
test.each([
	{ before: "", click: "c", keys: {}, after: "c", what: "a click selects one row" },
	{ before: "ab", click: "e", keys: {}, after: "e", what: "a click drops the others" },
	{ before: "ab", click: "b", keys: { toggle: true }, after: "a", what: "Ctrl takes one out" },
	{ before: "ac", click: "e", keys: { range: true }, after: "abcde", what: "Shift spans from the first selected row to the clicked one" },
	{ before: "ac", click: "b", keys: { range: true }, after: "abc", what: "Shift inside the selection fills it" },
	{ before: "", click: "b", keys: { range: true }, after: "", what: "Shift with nothing selected selects nothing" },
])("$what", ({ before, click, keys, after }) => {
	const rows = createRows();
	for (const id of before) {
		addObjectToSelection(rows, findRow(rows, id).nodeData);
	}
	selectByClick(rows, findRow(rows, click), { toggle: false, range: false, ...keys });
	expect(selectedIds(rows)).toBe(after);
});

test("during a search, a range takes the rows that it has found, and always the clicked one", () => {
	const rows = createRows();
	addObjectToSelection(rows, findRow(rows, "b").nodeData);
	// The range runs from b to e: c is passed over as not found, d is found, and e is taken
	// although the search misses it.
	selectByClick(rows, findRow(rows, "e"), { toggle: false, range: true }, ({ id }) => id === "d");
	expect(selectedIds(rows)).toBe("bde");
});

test("the way to the first selected row is opened, and the others stay selected", () => {
	const rows = createRows();
	for (const id of "de") {
		addObjectToSelection(rows, findRow(rows, id).nodeData);
	}
	expect(openWayToSelected(rows)).toBe("d");
	// d stays collapsed, because only the rows above the selected one are opened.
	expect(["a", "c", "d"].map((id) => findRow(rows, id).isExpanded)).toEqual([true, true, false]);
	expect(selectedIds(rows)).toBe("de");
});

test("an object selected from elsewhere gets its way opened", () => {
	const rows = createRows();
	expect(selectRowsOf(rows, findRow(rows, "d").nodeData)).toBe("d");
	expect(selectedIds(rows)).toBe("d");
	expect(rows[0]!.isExpanded && rows[0]!.childNodes![1]!.isExpanded).toBe(true);
	expect(rows[1]!.isExpanded).toBe(false);
});

test("the scene is selected without the groups that stand for it", () => {
	const scene = {} as GraphObject;
	// Both rows share one object and have a caption; only sceneRowId keeps the first from counting
	// as a group.
	const rows = [new GraphTreeNode(scene, sceneRowId, "Scene"), new GraphTreeNode(scene, "skeletons", "Skeletons")];
	selectRowsOf(rows, scene);
	expect(rows.map((row) => row.isSelected)).toEqual([true, false]);
});
