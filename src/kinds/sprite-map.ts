import type { TransformNode } from "korvale";
import { BrickWall } from "lucide-react";
import { keepFiles } from "./files/keep-files.ts";
import type { ObjectKind } from "./kind.ts";

export const spriteMap: ObjectKind<TransformNode> = {
	classNames: ["SpriteMapNode"],
	family: "transformNode",
	file: keepFiles("sprite-maps"),
	icon: BrickWall,
};
