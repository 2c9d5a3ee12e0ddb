import type { Camera } from "korvale";
import { Camera as CameraIcon } from "lucide-react";
import type { ObjectKind } from "./kind.ts";

export const camera: ObjectKind<Camera> = {
	words: "camera",
	classNames: ["Camera", "TargetCamera", "FreeCamera", "UniversalCamera", "ArcRotateCamera"],
	family: "camera",
	icon: CameraIcon,
	look: "text-sky-500",
};
