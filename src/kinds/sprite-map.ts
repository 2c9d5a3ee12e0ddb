import type { TransformNode } from "korvale";
import { BrickWall } from "lucide-react";
import type { ObjectKind } from "./kind.ts";

export const spriteMap: ObjectKind<TransformNode> = {
	words: "sprite map",
	classNames: ["SpriteMapNode"],
	family: "transformNode",
	icon: BrickWall,
};
