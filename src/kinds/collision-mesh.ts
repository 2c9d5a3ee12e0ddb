/*
 * Hands collision meshes to `completeMeshForGame`; with no `clone` here, `clonePart` returns null
 * for them.
 */
import type { ObjectKind } from "./kind.ts";
import type { CollisionMesh } from "./mesh/collision-mesh.ts";
import { completeMeshForGame } from "./mesh/game-record.ts";

export const collisionMesh: ObjectKind<CollisionMesh> = {
	classNames: ["CollisionMesh"],
	completeForGame: completeMeshForGame,
};
