import { Bone } from "lucide-react";
import type { AssetKind } from "./kind.ts";
import { icon } from "./pictures/pictures.tsx";

export const ragdoll: AssetKind = {
	Picture: icon(Bone, { className: "rounded-lg ring-2 ring-pink-500 ring-inset" }),
	open: { tab: { title: "Ragdoll Editor", neighborId: "inspector", load: () => import("../editor/layout/ragdoll/editor.tsx") } },
};
