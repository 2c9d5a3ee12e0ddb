/*
 * Gathers in one record how meshes of three classes are added, stored, cloned, instanced and
 * completed for a game.
 */
import type { Mesh } from "korvale";
import { Box } from "lucide-react";
import type { ObjectKind } from "./kind.ts";
import { completeMeshForGame } from "./mesh/game-record.ts";
import { createInstanceCopy } from "./mesh/instance-copy.ts";
import { meshFiles } from "./mesh/mesh-files.ts";
import { addMeshCommands } from "./mesh/primitives.ts";

export const mesh: ObjectKind<Mesh> = {
	classNames: ["Mesh", "LineMesh", "GroundMesh"],
	family: "mesh",
	add: addMeshCommands,
	addMenu: "Meshes",
	file: meshFiles,
	// The clone hangs under the same parent as its source, and takes thin instances along unless
	// the caller passes false.
	clone: (mesh, name, { doNotCloneChildren, cloneThinInstances = true }) =>
		mesh.clone(name, mesh.parent, doNotCloneChildren, true, cloneThinInstances),
	copy: createInstanceCopy,
	completeForGame: completeMeshForGame,
	icon: Box,
	look: "fill-current/20",
};
