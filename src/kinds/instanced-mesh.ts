import type { InstancedMesh } from "korvale";
import { Box } from "lucide-react";
import type { ObjectKind } from "./kind.ts";
import { getMeshFocus } from "./mesh/focus.ts";
import { createInstanceCopy } from "./mesh/instance-copy.ts";

export const instancedMesh: ObjectKind<InstancedMesh> = {
	classNames: ["InstancedMesh"],
	family: "mesh",
	clone: (mesh, name, { doNotCloneChildren }) => mesh.clone(name, mesh.parent, doNotCloneChildren),
	copy: createInstanceCopy,
	icon: Box,
	look: "fill-current/20",
	getFocus: getMeshFocus,
};
