import type { TransformNode } from "korvale";
import { Volume2 } from "lucide-react";
import { keepFiles } from "./files/keep-files.ts";
import type { ObjectKind } from "./kind.ts";

export const soundNode: ObjectKind<TransformNode> = {
	classNames: ["SoundNode"],
	family: "transformNode",
	file: keepFiles("soundNodes"),
	icon: Volume2,
};
