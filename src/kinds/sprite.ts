import { Image } from "lucide-react";
import type { ObjectKind } from "./kind.ts";

export const sprite: ObjectKind = {
	classNames: ["Sprite"],
	icon: Image,
	isNumbered: true,
};
