import type { CollisionMesh } from "../tools/mesh/collision-mesh.ts";
import type { ObjectKind } from "./kind.ts";

export const collisionMesh: ObjectKind<CollisionMesh> = {
	classNames: ["CollisionMesh"],
};
