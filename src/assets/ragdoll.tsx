/*
 * Offers ragdolls as an experimental kind of asset: a JSON file that starts without a root node or
 * any configuration, and an editor whose code is loaded only when a tab is opened beside the
 * inspector.
 */
import { Bone } from "lucide-react";
import type { Editor } from "../editor/main.tsx";
import type { AssetKind } from "./kind.ts";
import { createJsonAsset } from "./new-asset.ts";
import { icon } from "./thumbnails/icons.tsx";

export const ragdoll: AssetKind = {
	create: [[{ text: "Ragdoll", make: addRagdoll }]],
	isExperimental: true,
	Thumbnail: icon(Bone, { className: "rounded-lg ring-2 ring-pink-500 ring-inset" }),
	open: { tab: { title: "Ragdoll Editor", neighborId: "inspector", load: () => import("../editor/layout/ragdoll/editor.tsx") } },
};

function addRagdoll(editor: Editor, folder: string): Promise<string> {
	return createJsonAsset(editor, folder, "New Ragdoll", "ragdoll", { rootNodeId: "", scalingFactor: 100, runtimeConfiguration: [] });
}
