import type { Skeleton } from "korvale";
import { Bone } from "lucide-react";
import type { ObjectKind } from "./kind.ts";

export const skeleton: ObjectKind<Skeleton> = {
	words: "skeleton",
	classNames: ["Skeleton"],
	icon: Bone,
};
