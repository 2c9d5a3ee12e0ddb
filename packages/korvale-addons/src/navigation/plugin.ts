import type { NavMesh, NavMeshQuery, TileCache } from "@recast-navigation/core";
import type { AbstractMesh, Mesh, Scene } from "korvale";
import { isNavMeshData, isTileCacheData, readNavigationSizes } from "./data.ts";
import { createNavMeshDebugMesh } from "./debugMesh.ts";
import { generateNavMesh } from "./generate.ts";
import type { NavigationLibrary } from "./library.ts";
import { type NavigationObstacle, type ObstacleShape, Obstacles } from "./obstacles.ts";
import { getNavigationSizes, type NavigationParameters, type NavigationSizes } from "./parameters.ts";
import { createNavMeshQuery } from "./query.ts";
import type { MeshInWorld } from "./triangles.ts";

export interface NavigationMesh {
	navMesh: NavMesh;
	/** Undefined when it doesn't support obstacles. */
	tileCache?: TileCache;
	navMeshQuery: NavMeshQuery;
}

/** Recast's own, as many as a level hardly needs. */
const defaultMaxObstacles = 128;

/**
 * One navigation mesh: created from meshes or loaded from bytes, with obstacles that can be added and removed. For paths and
 * crowds, games use Recast's own classes with `navMesh`, `navMeshQuery` and `tileCache`. A crowd has its own query, which needs
 * the `defaultQueryHalfExtents` of this one.
 */
export class NavigationPlugin {
	private mesh: NavigationMesh | null = null;
	private obstacles: Obstacles | null = null;

	constructor(readonly library: NavigationLibrary) {}

	/** Generates navigation meshes. Can be replaced by another generator. */
	generate = async (meshes: readonly (AbstractMesh | MeshInWorld)[], parameters: NavigationParameters): Promise<NavigationMesh> =>
		generateNavMesh(this.library, meshes, parameters);

	get navMesh(): NavMesh | null {
		return this.mesh?.navMesh ?? null;
	}

	get tileCache(): TileCache | null {
		return this.mesh?.tileCache ?? null;
	}

	get navMeshQuery(): NavMeshQuery | null {
		return this.mesh?.navMeshQuery ?? null;
	}

	/** The result belongs to this plug-in. */
	async createNavMesh(meshes: readonly (AbstractMesh | MeshInWorld)[], parameters: NavigationParameters): Promise<NavigationMesh> {
		const mesh = await this.generate(meshes, { ...parameters, maxObstacles: parameters.maxObstacles ?? defaultMaxObstacles });
		this.hold(mesh, getNavigationSizes(this.library, parameters));
		return mesh;
	}

	readNavMesh(data: Uint8Array): void {
		if (!isNavMeshData(data)) {
			throw new Error("This is not a navigation mesh, or the data is incomplete.");
		}
		const { navMesh } = this.library.importNavMesh(data);
		this.hold({ navMesh, navMeshQuery: createNavMeshQuery(this.library, navMesh) });
	}

	/** Replaces what `readNavMesh` has read: obstacles change this one. */
	readTileCache(data: Uint8Array): void {
		if (!isTileCacheData(data)) {
			throw new Error("This is not a tile cache, or the data is incomplete.");
		}
		const { library } = this;
		const process = library.createDefaultTileCacheMeshProcess();
		const { navMesh, tileCache, allocator, compressor } = library.importTileCache(data, process);
		endTogether(library, tileCache, [allocator, compressor, process.raw]);
		this.hold({ navMesh, tileCache, navMeshQuery: createNavMeshQuery(library, navMesh) }, readNavigationSizes(data));
	}

	/** No bytes while there is no navigation mesh. */
	writeNavMesh(): Uint8Array {
		return this.mesh ? this.library.exportNavMesh(this.mesh.navMesh) : new Uint8Array();
	}

	writeTileCache(): Uint8Array {
		return this.mesh?.tileCache ? this.library.exportTileCache(this.mesh.navMesh, this.mesh.tileCache) : new Uint8Array();
	}

	/** A mesh of everything that can be walked on. */
	createDebugMesh(scene: Scene): Mesh | null {
		return this.mesh && createNavMeshDebugMesh(this.library, this.mesh.navMesh, scene);
	}

	/** Null when the maximum number is reached. After adding many, only the last one needs `update`. */
	addObstacle(shape: ObstacleShape, update = true): NavigationObstacle | null {
		const obstacle = this.obstacles?.add(shape) ?? null;
		if (update) {
			this.update();
		}
		return obstacle;
	}

	removeObstacle(obstacle: NavigationObstacle, update = true): void {
		this.obstacles?.remove(obstacle);
		if (update) {
			this.update();
		}
	}

	/** Updates the navigation mesh after obstacles were added or removed. */
	update(): void {
		this.obstacles?.update();
	}

	dispose(): void {
		this.hold(null);
	}

	private hold(mesh: NavigationMesh | null, sizes?: NavigationSizes): void {
		this.mesh?.navMeshQuery.destroy();
		this.mesh?.tileCache?.destroy();
		this.mesh?.navMesh.destroy();
		this.mesh = mesh;
		this.obstacles = mesh?.tileCache && sizes ? new Obstacles(mesh.tileCache, mesh.navMesh, sizes) : null;
	}
}

/** A tile cache uses these each time it rebuilds a tile, but leaves them behind when it ends. */
export function endTogether({ Raw }: Pick<NavigationLibrary, "Raw">, tileCache: TileCache, parts: readonly object[]): void {
	const end = tileCache.destroy;
	tileCache.destroy = () => {
		end.call(tileCache);
		for (const part of parts) {
			Raw.destroy(part);
		}
	};
}
