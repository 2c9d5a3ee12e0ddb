import type { GraphObject, NamedObject } from "../../graph-object.ts";

export type RowId = string | number;

export const sceneRowId = "__editor__scene__";

/** A row of the scene tree. Labels and icons are made while drawing, for the visible rows only. */
export class GraphTreeNode {
	isSelected = false;
	isExpanded = false;
	/** Absent when there are none. */
	childNodes?: GraphTreeNode[] | undefined = undefined;

	constructor(
		readonly nodeData: GraphObject,
		/** The fixed rows, and those of numbered kinds, aren't known by the `id` of their object. */
		private readonly _ownId?: RowId,
		/** Of the fixed rows; the others show their object's name. */
		readonly caption?: string,
	) {}

	/** Selection and expansion are taken over by it from one tree to the next. */
	get id(): RowId {
		return this._ownId ?? (this.nodeData as NamedObject).id; // all others have one
	}

	/** Its object is the scene, but only the scene's own row is selected with that. */
	get isGroup(): boolean {
		return this.caption !== undefined && this._ownId !== sceneRowId;
	}

	get hasCaret(): boolean {
		return this.childNodes !== undefined;
	}
}

/** Every row before its children, those of collapsed rows included. */
export function forEachRow(rows: readonly GraphTreeNode[], visit: (row: GraphTreeNode) => void): void {
	for (const row of rows) {
		visit(row);
		if (row.childNodes) {
			forEachRow(row.childNodes, visit);
		}
	}
}
