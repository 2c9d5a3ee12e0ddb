import type { AbstractMesh } from "korvale";
import { Box } from "lucide-react";
import { keepFiles } from "./files/keep-files.ts";
import type { ObjectKind } from "./kind.ts";
import { getMeshFocus } from "./mesh/focus.ts";

export const splat: ObjectKind<AbstractMesh> = {
	classNames: ["GaussianSplattingMesh", "GaussianSplattingMeshBase", "GaussianSplattingPartProxyMesh"],
	family: "mesh",
	file: keepFiles("splats"),
	icon: Box,
	look: "fill-current/20",
	getFocus: getMeshFocus,
};
