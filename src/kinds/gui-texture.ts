import type { BaseTexture } from "korvale";
import { Type } from "lucide-react";
import type { ObjectKind } from "./kind.ts";

export const guiTexture: ObjectKind<BaseTexture> = {
	words: "GUI",
	classNames: ["AdvancedDynamicTexture"],
	icon: Type,
};
