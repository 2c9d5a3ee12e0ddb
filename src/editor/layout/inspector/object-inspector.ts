import type { RowsOf } from "../../fields/row-kinds.ts";

/*
 * What the inspector shows of an object. To add a kind, put a file `<kind>.rows.ts` into this folder, or one below it, that
 * exports such a table under the name `inspector`. It is found automatically, also by the test that edits every field of every
 * table. If several tables accept an object, they are shown in the order of their files' names.
 */
export interface ObjectInspector<T extends object> {
	accepts(object: unknown): object is T;
	/** Only for objects that no other table accepts. */
	isStandIn?: boolean;
	rows: RowsOf<T>;
}

/** File → table. */
export const inspectorFiles = import.meta.glob<ObjectInspector<never>>("./**/*.rows.{ts,tsx}", { eager: true, import: "inspector" });

export function findInspectors(object: unknown): ObjectInspector<never>[] {
	const accepting = Object.values(inspectorFiles).filter((inspector) => inspector.accepts(object));
	const own = accepting.filter(({ isStandIn }) => !isStandIn);
	return own.length > 0 ? own : accepting;
}
