import { LoadFile, type Node, type PlainRecord, type Scene } from "korvale";
import {
	loadNavigationLibrary,
	measureObstacle,
	type NavigationObstacle,
	NavigationPlugin,
	type StoredObstacle,
	toObstacleShape,
} from "korvale-addons";
import { findSceneLink } from "./scene-links.ts";

/** The navigation mesh of a game, with the obstacles that were placed in the editor. */
export class GameNavigation extends NavigationPlugin {
	private readonly obstaclesById = new Map<string, NavigationObstacle>();

	addObstacles(obstacles: readonly StoredObstacle[]): void {
		for (const stored of obstacles) {
			const shape = stored.enabled ? toObstacleShape(stored) : null;
			const obstacle = shape && this.addObstacle(shape, false);
			if (obstacle) {
				this.obstaclesById.set(stored.id, obstacle);
			}
		}
		this.update();
	}

	/** The obstacle of a mesh, so that a script can remove both. */
	getObstacle({ id }: { id: string }): NavigationObstacle | null {
		return this.obstaclesById.get(id) ?? null;
	}
}

/** The link that contains all of these meshes; null if they belong to the scene itself. There may be further links below it. */
function findSharedLink(meshes: readonly Node[]): Node | null {
	const links = meshes.map(findSceneLink);
	return links.find((link) => !link || meshes.every((mesh) => mesh.isDescendantOf(link))) ?? null;
}

/**
 * Obstacles may have been moved or removed while the navigation mesh wasn't open in the editor. Its file then has old positions,
 * which are only used in scenes without these meshes. Positions are relative to the link, because the navigation mesh doesn't
 * move with it.
 */
function findObstacles({ meshes }: Scene, { staticMeshes = [], obstacleMeshes = [] }: PlainRecord): StoredObstacle[] {
	const present = new Map(meshes.map((mesh) => [mesh.id, mesh] as const).reverse());
	const known = [...staticMeshes, ...obstacleMeshes].flatMap(({ id }) => present.get(id) ?? []);
	if (known.length === 0) {
		return obstacleMeshes;
	}
	const link = findSharedLink(known);
	return obstacleMeshes.flatMap((stored: StoredObstacle) => {
		const mesh = present.get(stored.id);
		return mesh ? { ...stored, ...measureObstacle(mesh, stored.type, link) } : [];
	});
}

export async function loadNavMesh(folder: string, scene: Scene): Promise<GameNavigation> {
	const load = async (name: string) => new Uint8Array(await LoadFile(`${folder}/${name}`));
	const [library, config, navMesh, tileCache] = await Promise.all([
		loadNavigationLibrary(),
		load("config.json"),
		load("navmesh.bin").catch((error) => {
			throw new Error(`${error.message}. Build the NavMesh in the editor, and save it.`);
		}),
		// Without this file, there can't be any obstacles.
		load("tilecache.bin").catch(() => new Uint8Array()),
	]);
	const navigation = new GameNavigation(library);
	if (tileCache.length > 0) {
		navigation.readTileCache(tileCache);
		navigation.addObstacles(findObstacles(scene, JSON.parse(new TextDecoder().decode(config))));
	} else {
		navigation.readNavMesh(navMesh);
	}
	return navigation;
}
