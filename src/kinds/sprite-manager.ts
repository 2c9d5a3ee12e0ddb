import type { TransformNode } from "korvale";
import { Ghost } from "lucide-react";
import type { ObjectKind } from "./kind.ts";

export const spriteManager: ObjectKind<TransformNode> = {
	words: "sprite manager",
	classNames: ["SpriteManagerNode"],
	family: "transformNode",
	icon: Ghost,
	look: "fill-current/20",
};
