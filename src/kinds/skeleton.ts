import { type Scene, Skeleton } from "korvale";
import { Bone } from "lucide-react";
import { listOwn, listShown } from "../tools/scene/contents.ts";
import { fileForEach } from "./files/file-for-each.ts";
import type { ObjectKind } from "./kind.ts";

/** Skeletons that no mesh uses aren't saved. */
function findUsed(scene: Scene): Skeleton[] {
	const used = new Set(listOwn(scene, "meshes").map((mesh) => mesh.skeleton));
	return listOwn(scene, "skeletons").filter((skeleton) => used.has(skeleton));
}

export const skeleton: ObjectKind<Skeleton> = {
	classNames: ["Skeleton"],
	list: (scene) => listShown(scene, "skeletons"),
	file: {
		...fileForEach({ folder: "skeletons", words: "skeleton", read: (record, { scene }) => Skeleton.Parse(record, scene) }),
		isPartOfOthers: true,
		find: findUsed,
	},
	icon: Bone,
	group: { id: "__editor__skeletons__", caption: "Skeletons", isSteady: true },
};

/** They come and go with their skeleton, and have no rows of their own. */
export const bone: ObjectKind = { classNames: ["Bone"] };
