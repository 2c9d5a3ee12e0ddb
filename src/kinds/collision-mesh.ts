import type { CollisionMesh } from "../tools/mesh/collision-mesh.ts";
import type { ObjectKind } from "./kind.ts";
import { completeMeshForGame } from "./mesh/game-record.ts";

export const collisionMesh: ObjectKind<CollisionMesh> = {
	classNames: ["CollisionMesh"],
	completeForGame: completeMeshForGame,
};
