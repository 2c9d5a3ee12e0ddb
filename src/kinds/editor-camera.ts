import type { Camera } from "korvale";
import type { ObjectKind } from "./kind.ts";

export const editorCamera: ObjectKind<Camera> = {
	words: "editor camera",
	classNames: ["EditorCamera"],
	family: "camera",
};
