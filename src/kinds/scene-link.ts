import type { TransformNode } from "korvale";
import { Link } from "lucide-react";
import { keepFiles } from "./files/keep-files.ts";
import type { ObjectKind } from "./kind.ts";

export const sceneLink: ObjectKind<TransformNode> = {
	classNames: ["SceneLinkNode"],
	family: "transformNode",
	file: keepFiles("sceneLinks"),
	icon: Link,
	isClosed: true,
};
