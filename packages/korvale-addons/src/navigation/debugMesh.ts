import type { NavMesh } from "@recast-navigation/core";
import { Mesh, type Scene, VertexData } from "korvale";
import type { NavigationLibrary } from "./library.ts";

/** A mesh of everything that can be walked on. */
export function createNavMeshDebugMesh({ getNavMeshPositionsAndIndices }: NavigationLibrary, navMesh: NavMesh, scene: Scene): Mesh {
	const [positions, indices] = getNavMeshPositionsAndIndices(navMesh);
	// Recast winds triangles the other way round than the engine.
	for (let i = 0; i + 2 < indices.length; i += 3) {
		[indices[i + 1], indices[i + 2]] = [indices[i + 2]!, indices[i + 1]!];
	}
	const data = new VertexData();
	data.positions = positions;
	data.indices = indices;
	const mesh = new Mesh("navmesh", scene);
	data.applyToMesh(mesh);
	return mesh;
}
