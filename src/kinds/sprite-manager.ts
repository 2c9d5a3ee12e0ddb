import type { PlainRecord, TransformNode } from "korvale";
import { Ghost } from "lucide-react";
import { keepFiles } from "./files/keep-files.ts";
import type { ObjectKind } from "./kind.ts";

type SpriteManagerNode = TransformNode & { spriteManager?: { sprites: PlainRecord[] } | null };

export const spriteManager: ObjectKind<SpriteManagerNode> = {
	classNames: ["SpriteManagerNode"],
	family: "transformNode",
	file: keepFiles("sprite-managers"),
	icon: Ghost,
	look: "fill-current/20",
	getHeld: ({ spriteManager }) => spriteManager?.sprites ?? [],
};
