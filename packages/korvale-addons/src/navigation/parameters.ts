import type { RecastConfig } from "@recast-navigation/core";
import type { TileCacheGeneratorConfig } from "@recast-navigation/generators";
import type { NavigationLibrary } from "./library.ts";

/** The character's height and radius are numbers of cells; slopes are in degrees, cell sizes in units of the scene. */
export interface NavigationParameters extends Partial<RecastConfig> {
	expectedLayersPerTile?: number;
	/** 0 for a navigation mesh that takes no obstacles. */
	maxObstacles?: number;
	bounds?: TileCacheGeneratorConfig["bounds"];
	tileCacheMeshProcess?: TileCacheGeneratorConfig["tileCacheMeshProcess"];
	/** The triangles are wound as Recast wants them already. */
	doNotReverseIndices?: boolean;
	keepIntermediates?: boolean;
}

/** What the generators understand. Keys without a value take their defaults. */
export function toTileCacheConfiguration(parameters: NavigationParameters): Partial<TileCacheGeneratorConfig> {
	const { doNotReverseIndices: _, keepIntermediates: __, ...configuration } = parameters;
	return Object.fromEntries(Object.entries(configuration).filter(([, value]) => value !== undefined && value !== null));
}

/** What obstacles go by, in units of the scene. */
export interface NavigationSizes {
	/** The side of a tile. */
	tileLength: number;
	/** Of the character. */
	agentRadius: number;
	agentHeight: number;
}

/** Cells count as whole ones only. */
export function getNavigationSizes(
	{ tileCacheGeneratorConfigDefaults }: Pick<NavigationLibrary, "tileCacheGeneratorConfigDefaults">,
	parameters: NavigationParameters,
): NavigationSizes {
	const { cs, ch, tileSize, walkableRadius, walkableHeight } = {
		...tileCacheGeneratorConfigDefaults,
		...toTileCacheConfiguration(parameters),
	};
	return {
		tileLength: Math.floor(tileSize) * cs,
		agentRadius: Math.floor(walkableRadius) * cs,
		agentHeight: Math.floor(walkableHeight) * ch,
	};
}
