import type { AbstractMesh, Mesh, Scene } from "korvale";
import type { MeshInWorld } from "korvale-addons";
import { isCollisionInstancedMesh, isCollisionMesh, isInstancedMesh } from "../../../tools/guards/nodes.ts";
import { keepOwn, listShown } from "../../../tools/scene/contents.ts";
import type { NavMeshObstacleMeshEntry, NavMeshStaticMeshEntry } from "./configuration.ts";

/** The meshes that entries name, in the scene's own order. */
export const listMeshes = (scene: Scene, entries: readonly { id: string }[]): AbstractMesh[] => {
	const ids = new Set(entries.map(({ id }) => id));
	return listShown(scene, "meshes").filter((mesh) => ids.has(mesh.id));
};

/**
 * Whether the entries were made for this scene. One that links to theirs shows the same meshes, but in another place, which must not
 * be stored.
 */
export const isSceneOf = (scene: Scene, entries: readonly { id: string }[]): boolean => keepOwn(listMeshes(scene, entries)).length > 0;

/** An imported model is an empty mesh with all others below it. Dropping it adds all meshes that the tree shows below it. */
export function getSolidMeshes(mesh: AbstractMesh): AbstractMesh[] {
	const isSolid = (mesh: AbstractMesh) =>
		mesh.getTotalVertices() > 0 && !mesh.isBlocked && !isCollisionMesh(mesh) && !isCollisionInstancedMesh(mesh);
	const below = isSolid(mesh) ? [] : keepOwn(mesh.getChildMeshes(false)).filter(isSolid);
	return below.length > 0 ? below : [mesh];
}

/** By id, since thousands may be looked up at once. Of two meshes with the same id, the first one counts. */
export const indexMeshes = (scene: Scene): ReadonlyMap<string, AbstractMesh> =>
	new Map(
		listShown(scene, "meshes")
			.map((mesh) => [mesh.id, mesh] as const)
			.reverse(),
	);

export const getSource = (mesh: AbstractMesh): Mesh => (isInstancedMesh(mesh) ? mesh.sourceMesh : (mesh as Mesh)); // there are no other kinds

/**
 * The geometry for the navigation mesh: each enabled mesh, or its lowest level of detail instead, with its present transform.
 * Obstacles are no ground: a door that was dropped with its house would close the way for good.
 */
export function getStaticMeshes(
	scene: Scene,
	entries: readonly NavMeshStaticMeshEntry[],
	useLowestLods = false,
	obstacles: readonly NavMeshObstacleMeshEntry[] = [],
): MeshInWorld[] {
	const meshes = indexMeshes(scene);
	const passing = new Set(obstacles.filter(({ enabled }) => enabled).map(({ id }) => id));
	return entries.flatMap(({ id, enabled }) => {
		const mesh = enabled && !passing.has(id) && meshes.get(id);
		if (!mesh) {
			return [];
		}
		const source = getSource(mesh);
		const lowest = useLowestLods ? source.getLODLevels().find((level) => level.mesh)?.mesh : null;
		return [{ mesh: lowest ?? source, transform: mesh.computeWorldMatrix(true).clone() }];
	});
}
