import type { TransformNode } from "korvale";
import { Link } from "lucide-react";
import type { ObjectKind } from "./kind.ts";

export const sceneLink: ObjectKind<TransformNode> = {
	words: "scene link",
	classNames: ["SceneLinkNode"],
	family: "transformNode",
	icon: Link,
};
