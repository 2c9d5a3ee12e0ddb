import type { Node, PlainRecord, Scene, TransformNode } from "korvale";
import { isNodeVisibleInGraph } from "../tools/node/metadata.ts";
import { getProjectAssetsRootUrl } from "../tools/project-root.ts";

type Cloneable = Node & { clone?(name: string, parent: Node): Node | null };

/**
 * For nodes that show a file of the project: the clone reads what the source would save, and shows the same as soon as that file
 * is loaded.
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
	// What the editor keeps below the source itself, the clone makes anew.
	const children = doNotCloneChildren ? [] : (source.getChildren(isNodeVisibleInGraph) as Cloneable[]);
	for (const child of children) {
		child.clone?.(`${clone.name}.${child.name}`, clone); // nodes of plug-ins may have none
	}
	return clone;
}
