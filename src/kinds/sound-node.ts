import type { TransformNode } from "korvale";
import { Volume2 } from "lucide-react";
import type { ObjectKind } from "./kind.ts";

export const soundNode: ObjectKind<TransformNode> = {
	words: "sound",
	classNames: ["SoundNode"],
	family: "transformNode",
	icon: Volume2,
};
