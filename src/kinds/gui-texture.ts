/*
 * Describes GUIs to the registry: they are picked from the scene's textures by their class, and
 * stored through `guiFiles`.
 */
import type { BaseTexture } from "korvale";
import { Type } from "lucide-react";
import { isAdvancedDynamicTexture } from "../tools/guards/texture.ts";
import { listShown } from "../tools/scene/contents.ts";
import { guiFiles } from "./gui-files.ts";
import type { ObjectKind } from "./kind.ts";

export const guiTexture: ObjectKind<BaseTexture> = {
	classNames: ["AdvancedDynamicTexture"],
	list: (scene) => listShown(scene, "textures").filter(isAdvancedDynamicTexture),
	file: guiFiles,
	icon: Type,
	group: { id: "__editor__gui__", caption: "Gui" },
	isNumbered: true,
	// The layer refers to the GUI as its texture, so both have to be removed and restored
	// together.
	getCompanions: (gui, scene) => listShown(scene, "layers").filter(({ texture }) => texture === gui),
};
