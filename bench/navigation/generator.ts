export * as core from "@recast-navigation/core";
export * as generators from "@recast-navigation/generators";
export { MeshBuilder, NullEngine, Scene } from "korvale";
export { createNavMeshDebugMesh, getWorldTriangles, NavigationPlugin } from "korvale-addons";
export { generateNavMesh } from "../../src/editor/layout/navmesh/generate/generate-nav-mesh.ts";
