import { LoadFile, type PlainRecord } from "korvale";
import { type BoxShape, type CylinderShape, loadNavigationLibrary, type NavigationObstacle, NavigationPlugin } from "korvale-addons";

/** What the editor stores of something that stands in the way, in the folder's config.json. */
export interface StoredObstacle {
	/** Of its mesh. */
	id: string;
	enabled: boolean;
	type: "box" | "cylinder";
	position?: number[];
	extent?: number[];
	angle?: number;
	radius?: number;
	height?: number;
}

const toPlace = ([x = 0, y = 0, z = 0]: number[] = []) => ({ x, y, z });

/** Null for one whose place nobody has stored yet. */
export function toObstacleShape({ type, position, extent, angle = 0, radius, height }: StoredObstacle): BoxShape | CylinderShape | null {
	if (!position) {
		return null;
	}
	if (type === "cylinder") {
		return radius && height ? { type, position: toPlace(position), radius, height } : null;
	}
	return extent ? { type, position: toPlace(position), extent: toPlace(extent), angle } : null;
}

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
		load("navmesh.bin"),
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
