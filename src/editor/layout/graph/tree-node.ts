import type { GraphObject, NamedObject } from "../../graph-object.ts";

export type RowId = string | number;

export const sceneRowId = "__editor__scene__";

/** A row of the scene tree. Labels and icons are only computed when a visible row is drawn. */
export class GraphTreeNode {
	isSelected = false;
	isExpanded = false;
	/** Absent when there are none. */
	childNodes?: GraphTreeNode[] | undefined = undefined;

	constructor(
		readonly nodeData: GraphObject,
		/** Fixed rows, and those of kinds with `isNumbered`, aren't identified by the `id` of their object. */
		private readonly _ownId?: RowId,
		/** Of the fixed rows; the others show their object's name. */
		readonly caption?: string,
	) {}

	/** The tree copies selection and expansion from the previous version of this row. */
	get id(): RowId {
		return this._ownId ?? (this.nodeData as NamedObject).id; // all others have one
	}

	/** Its object is the scene, but only the scene's own row is selected along with that. */
	get isGroup(): boolean {
		return this.caption !== undefined && this._ownId !== sceneRowId;
	}

	get hasCaret(): boolean {
		return this.childNodes !== undefined;
	}
}

/** Every row followed by its children, including those of collapsed rows. */
export function forEachRow(rows: readonly GraphTreeNode[], visit: (row: GraphTreeNode) => void): void {
	for (const row of rows) {
		visit(row);
		if (row.childNodes) {
			forEachRow(row.childNodes, visit);
		}
	}
}
