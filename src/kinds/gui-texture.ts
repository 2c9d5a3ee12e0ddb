import type { BaseTexture } from "korvale";
import { Type } from "lucide-react";
import { keepFiles } from "./files/keep-files.ts";
import type { ObjectKind } from "./kind.ts";

export const guiTexture: ObjectKind<BaseTexture> = {
	classNames: ["AdvancedDynamicTexture"],
	file: keepFiles("gui"),
	icon: Type,
};
