import type { Node } from "korvale";
import { isNodeVisibleInGraph } from "./metadata.ts";

type Cloneable = Node & { clone?(name: string, parent: Node): Node | null };

/** Clones all that hangs under a node. What the editor keeps there itself, the clone makes anew. */
export function cloneShownChildren(source: Node, clone: Node): void {
	for (const child of source.getChildren(isNodeVisibleInGraph) as Cloneable[]) {
		child.clone?.(`${clone.name}.${child.name}`, clone); // nodes of plug-ins may have none
	}
}
