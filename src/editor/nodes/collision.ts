// Lives with the tools because reading and writing scenes needs it.
export { CollisionMesh, type CollisionMeshType } from "../../tools/mesh/collision-mesh.ts";
