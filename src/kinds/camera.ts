import { Camera } from "korvale";
import { Camera as CameraIcon } from "lucide-react";
import { isEditorCamera } from "../tools/guards/nodes.ts";
import { fileForEach } from "./files/file-for-each.ts";
import type { ObjectKind } from "./kind.ts";

export const camera: ObjectKind<Camera> = {
	classNames: ["Camera", "TargetCamera", "FreeCamera", "UniversalCamera", "ArcRotateCamera"],
	family: "camera",
	file: fileForEach({
		folder: "cameras",
		words: "camera",
		find: (scene) => scene.cameras.filter((camera) => !isEditorCamera(camera)),
		read: (record, { scene }) => Camera.Parse(record, scene),
	}),
	icon: CameraIcon,
	look: "text-sky-500",
};
