import { Camera } from "korvale";
import { Camera as CameraIcon } from "lucide-react";
import { isEditorCamera } from "../tools/guards/nodes.ts";
import { fileForEach } from "./files/file-for-each.ts";
import type { ObjectKind } from "./kind.ts";
import { CameraPicture } from "./pictures.tsx";

export const camera: ObjectKind<Camera> = {
	classNames: ["Camera", "TargetCamera", "FreeCamera", "UniversalCamera", "ArcRotateCamera"],
	family: "camera",
	list: (scene) => scene.cameras.filter((camera) => !isEditorCamera(camera)),
	file: fileForEach({
		folder: "cameras",
		words: "camera",
		read: (record, { scene }) => Camera.Parse(record, scene),
	}),
	clone: (camera, name, { doNotCloneChildren }) => camera.clone(name, camera.parent, doNotCloneChildren),
	icon: CameraIcon,
	look: "text-sky-500",
	picture: CameraPicture,
};
