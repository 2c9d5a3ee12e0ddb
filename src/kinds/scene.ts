/*
 * Describes scenes as an object kind with an icon, marked `isOnly`.
 */
import type { Scene } from "korvale";
import { Clapperboard } from "lucide-react";
import type { ObjectKind } from "./kind.ts";

export const scene: ObjectKind<Scene> = {
	classNames: ["Scene"],
	icon: Clapperboard,
	isOnly: true,
};
