import type { TransformNode } from "korvale";
import { BoxDashed } from "lucide-react";
import type { ObjectKind } from "./kind.ts";

export const transformNode: ObjectKind<TransformNode> = {
	words: "transform node",
	classNames: ["TransformNode"],
	family: "transformNode",
	icon: BoxDashed,
	look: "text-muted-foreground",
};
