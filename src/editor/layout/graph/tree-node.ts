import type { BaseTexture, Node, PlainRecord, Scene } from "korvale";

/** A row of the scene tree. Labels and icons are made while drawing, for the visible rows only. */
export interface GraphTreeNode {
	/** The object's `id`, or one of the fixed rows' ids. Rows are matched by it from one refresh to the next. */
	id: string | number;
	nodeData: GraphObject;
	/** Caption of the fixed rows; the others show their object's name. */
	caption?: string;
	isSelected: boolean;
	isExpanded: boolean;
	hasCaret: boolean;
	childNodes?: GraphTreeNode[];
}

/** What rows need of objects that aren't nodes: skeletons, particle systems, sprites. */
export interface NamedObject {
	id: string;
	uniqueId: number;
	name: string;
	metadata?: PlainRecord | null;
}

/** What a row can stand for. Kinds are told by the guards of tools/guards. */
export type GraphObject = Node | Scene | BaseTexture | NamedObject;

export const sceneRowId = "__editor__scene__";
export const skeletonsRowId = "__editor__skeletons__";
export const guiRowId = "__editor__gui__";

/** Every row before its children, those of collapsed rows included. */
export function forEachRow(rows: readonly GraphTreeNode[], visit: (row: GraphTreeNode) => void): void {
	for (const row of rows) {
		visit(row);
		if (row.childNodes) {
			forEachRow(row.childNodes, visit);
		}
	}
}
