import type { Node, PlainRecord, Scene, TransformNode } from "korvale";
import { isNodeVisibleInGraph } from "../tools/node/metadata.ts";
import { getProjectAssetsRootUrl } from "../tools/project-root.ts";

type Cloneable = Node & { clone?(name: string, parent: Node): Node | null };

/**
 * For nodes that show a file of the project: the clone is made from what a save of the source would write, and loads the same
 * file itself.
 */
export function cloneFromRecord<T extends TransformNode>(
	source: T,
	{ id: _id, uniqueId: _uniqueId, ...record }: PlainRecord,
	parse: (record: PlainRecord, scene: Scene, rootUrl: string) => T,
	parent: Node | null,
	doNotCloneChildren: boolean,
): T {
	const clone = parse(record, source.getScene(), getProjectAssetsRootUrl() ?? "");
	clone.parent = parent;
	// Children that the editor has added to the source itself are added to the clone in the same way.
	const children = doNotCloneChildren ? [] : (source.getChildren(isNodeVisibleInGraph) as Cloneable[]);
	for (const child of children) {
		child.clone?.(`${clone.name}.${child.name}`, clone); // nodes of plug-ins may have none
	}
	return clone;
}
