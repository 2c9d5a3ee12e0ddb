import { LoadFile, type Node, type PlainRecord, type Scene } from "korvale";
import {
	loadNavigationLibrary,
	measureObstacle,
	type NavigationObstacle,
	NavigationPlugin,
	type ObstacleShape,
	type StoredObstacle,
	toObstacleShape,
} from "korvale-addons";
import { findSceneLink, isAtPath } from "./scene-links.ts";
import { separateForLinks } from "./scripts/script-assets.ts";

/** The navigation mesh of a game, with the obstacles that were placed in the editor. */
export class GameNavigation extends NavigationPlugin {
	private readonly obstaclesById = new Map<string, NavigationObstacle>();

	/** Those that are switched off with their mesh are in nobody's way, until a script adds their shape. */
	addObstacles(obstacles: readonly (StoredObstacle & { isOff?: boolean })[]): void {
		for (const stored of obstacles) {
			const shape = stored.enabled ? toObstacleShape(stored) : null;
			const obstacle = shape && (stored.isOff ? { shape, parts: [] } : this.addObstacle(shape, false));
			if (obstacle) {
				this.obstaclesById.set(stored.id, obstacle);
			}
		}
		this.update();
	}

	override addObstacle(shape: ObstacleShape, update = true): NavigationObstacle | null {
		const obstacle = super.addObstacle(shape, update);
		// A door that closes again is in the way once more.
		for (const [id, { shape: known }] of this.obstaclesById) {
			if (obstacle && known === shape) {
				this.obstaclesById.set(id, obstacle);
			}
		}
		return obstacle;
	}

	/** The obstacle of a mesh, so that a script can remove both. To put it back, add its `shape` again. */
	getObstacle({ id }: { id: string }): NavigationObstacle | null {
		return this.obstaclesById.get(id) ?? null;
	}
}

/** The link that contains all of these meshes; null if they belong to the scene itself. There may be further links below it. */
function findSharedLink(meshes: readonly Node[]): Node | null {
	const links = meshes.map(findSceneLink);
	return links.find((link) => !link || meshes.every((mesh) => mesh.isDescendantOf(link))) ?? null;
}

/** By the ids in the file. `viewer`: the link whose copies are meant; null for the first of each. */
function findMeshes({ meshes }: Scene, { staticMeshes = [], obstacleMeshes = [] }: PlainRecord, viewer: Node | null) {
	const ids = new Set<string>([...staticMeshes, ...obstacleMeshes].map(({ id }) => id));
	const shown = viewer ? meshes.filter((mesh) => mesh.isDescendantOf(viewer)) : meshes;
	const find = (id: string) => shown.find((mesh) => (viewer ? isAtPath(mesh, id, viewer) : mesh.id === id));
	return new Map([...ids].flatMap((id) => [find(id)].flatMap((mesh) => (mesh ? [[id, mesh] as const] : []))));
}

/**
 * Obstacles may have been moved or removed while the navigation mesh wasn't open in the editor. Its file then has old positions,
 * which are only used in scenes without these meshes. Positions are relative to the link, because the navigation mesh doesn't
 * move with it.
 */
function findObstacles(present: ReturnType<typeof findMeshes>, { obstacleMeshes = [] }: PlainRecord) {
	if (present.size === 0) {
		return obstacleMeshes;
	}
	const link = findSharedLink([...present.values()]);
	return obstacleMeshes.flatMap((stored: StoredObstacle) => {
		const mesh = present.get(stored.id);
		return mesh ? { ...stored, ...measureObstacle(mesh, stored.type, link), id: mesh.id, isOff: !mesh.isEnabled() } : [];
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
	const record = JSON.parse(new TextDecoder().decode(config));
	const make = (meshes: ReturnType<typeof findMeshes>) => {
		const navigation = new GameNavigation(library);
		if (tileCache.length > 0) {
			navigation.readTileCache(tileCache);
			navigation.addObstacles(findObstacles(meshes, record));
		} else {
			navigation.readNavMesh(navMesh);
		}
		// Recast doesn't free its memory by itself, and in the editor's play mode it outlives the game.
		const end = () => navigation.dispose();
		scene.isDisposed ? end() : scene.onDisposeObservable.addOnce(end);
		return navigation;
	};
	// A house that is linked several times has its own doors each time. Guards that are linked into a town share that of the town.
	return separateForLinks(make(findMeshes(scene, record, null)), (link) => {
		const meshes = findMeshes(scene, record, link);
		return meshes.size > 0 ? make(meshes) : undefined;
	});
}
