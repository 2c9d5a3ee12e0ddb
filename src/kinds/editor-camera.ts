/*
 * Puts cameras of class "EditorCamera" into the camera family, without a `clone`.
 */
import type { Camera } from "korvale";
import type { ObjectKind } from "./kind.ts";

export const editorCamera: ObjectKind<Camera> = {
	classNames: ["EditorCamera"],
	family: "camera",
	isEquipment: true,
};
