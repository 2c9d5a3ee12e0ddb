import type { AbstractMesh } from "korvale";
import { Box } from "lucide-react";
import type { ObjectKind } from "./kind.ts";

export const splat: ObjectKind<AbstractMesh> = {
	words: "splat",
	classNames: ["GaussianSplattingMesh", "GaussianSplattingMeshBase", "GaussianSplattingPartProxyMesh"],
	family: "mesh",
	icon: Box,
	look: "fill-current/20",
};
