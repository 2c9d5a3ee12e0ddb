import type { Camera, Scene } from "korvale";
import type { LucideIcon } from "lucide-react";
import type { ComponentType } from "react";
import type { Focus } from "../tools/camera/focus.ts";
import type { NodeFamily } from "../tools/guards/families.ts";
import type { SceneFileKind } from "./files/scene-file-kind.ts";

/** All that is peculiar to one kind of object, and no more. What a kind leaves out goes the usual way. */
export interface ObjectKind<T extends object = object> {
	/** What its classes answer to `getClassName()`. A class with a name of its own is never taken for its base. */
	classNames: readonly string[];
	/** For nodes: those to which it belongs. Nodes of a family are moved, removed, focused and found alike. */
	family?: NodeFamily;
	/** All of them in a scene. */
	list?(scene: Scene): readonly T[];
	/** How a scene folder stores them. Without it, files of theirs stay as they are, through every load and save. */
	file?: SceneFileKind<T>;
	/** Its glyph in the scene tree. Kinds without one have no rows there. */
	icon?: LucideIcon;
	/** CSS classes of the glyph. */
	look?: string;
	/** Stands for them in the viewport, where there is nothing of them to see and to click on. */
	picture?: ComponentType;
	/** What the viewport shows of one that the user looks for; without it, its place. */
	getFocus?(object: T, camera: Camera): Focus;
}
