import { TransformNode } from "korvale";
import { BoxDashed } from "lucide-react";
import { isTransformNode } from "../tools/guards/nodes.ts";
import { fileForEach } from "./files/file-for-each.ts";
import type { ObjectKind } from "./kind.ts";

export const transformNode: ObjectKind<TransformNode> = {
	classNames: ["TransformNode"],
	family: "transformNode",
	list: (scene) => scene.transformNodes.filter(isTransformNode),
	file: fileForEach({
		folder: "nodes",
		words: "transform node",
		read: (record, { scene, rootUrl }) => TransformNode.Parse(record, scene, rootUrl),
	}),
	clone: (node, name, { doNotCloneChildren }) => node.clone(name, node.parent, doNotCloneChildren),
	icon: BoxDashed,
	look: "text-muted-foreground",
};
