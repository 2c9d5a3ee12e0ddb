/*
 * Describes instances to the registry: they behave like other meshes, but pasting one goes through
 * `createInstanceCopy`.
 */
import type { InstancedMesh } from "korvale";
import { Box } from "lucide-react";
import type { ObjectKind } from "./kind.ts";
import { createInstanceCopy } from "./mesh/instance-copy.ts";

export const instancedMesh: ObjectKind<InstancedMesh> = {
	classNames: ["InstancedMesh"],
	family: "mesh",
	copy: createInstanceCopy,
	icon: Box,
	look: "fill-current/20",
};
