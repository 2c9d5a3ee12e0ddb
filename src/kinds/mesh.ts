import type { Mesh } from "korvale";
import { Box } from "lucide-react";
import type { ObjectKind } from "./kind.ts";

export const mesh: ObjectKind<Mesh> = {
	words: "mesh",
	classNames: ["Mesh", "LineMesh", "GroundMesh"],
	family: "mesh",
	icon: Box,
	look: "fill-current/20",
};
