import { LoadFile, type PlainRecord } from "korvale";
import { loadNavigationLibrary, type NavigationObstacle, NavigationPlugin, type StoredObstacle, toObstacleShape } from "korvale-addons";

/** The navigation mesh of a game, with the obstacles that were placed in the editor. */
export class PlacedNavigation extends NavigationPlugin {
	private readonly placed = new Map<string, NavigationObstacle>();

	place(obstacles: readonly StoredObstacle[]): void {
		for (const stored of obstacles) {
			const shape = stored.enabled ? toObstacleShape(stored) : null;
			const obstacle = shape && this.addObstacle(shape, false);
			if (obstacle) {
				this.placed.set(stored.id, obstacle);
			}
		}
		this.update();
	}

	/** What stands for a mesh, to be removed when that goes. */
	getObstacle({ id }: { id: string }): NavigationObstacle | null {
		return this.placed.get(id) ?? null;
	}
}

export async function loadNavMesh(folder: string): Promise<PlacedNavigation> {
	const load = async (name: string) => new Uint8Array(await LoadFile(`${folder}/${name}`));
	const [library, config, navMesh, tileCache] = await Promise.all([
		loadNavigationLibrary(),
		load("config.json"),
		load("navmesh.bin").catch((error) => {
			throw new Error(`${error.message}. Build the NavMesh in the editor, and save it.`);
		}),
		// Without one, nothing can stand in the way.
		load("tilecache.bin").catch(() => new Uint8Array()),
	]);
	const { obstacleMeshes = [] }: PlainRecord = JSON.parse(new TextDecoder().decode(config));
	const navigation = new PlacedNavigation(library);
	if (tileCache.length > 0) {
		navigation.readTileCache(tileCache);
		navigation.place(obstacleMeshes);
	} else {
		navigation.readNavMesh(navMesh);
	}
	return navigation;
}
