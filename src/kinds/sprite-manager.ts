import type { TransformNode } from "korvale";
import { Ghost } from "lucide-react";
import { keepFiles } from "./files/keep-files.ts";
import type { ObjectKind } from "./kind.ts";

export const spriteManager: ObjectKind<TransformNode> = {
	classNames: ["SpriteManagerNode"],
	family: "transformNode",
	file: keepFiles("sprite-managers"),
	icon: Ghost,
	look: "fill-current/20",
};
