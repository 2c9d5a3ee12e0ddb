import { GetReason, type Mesh, type PlainRecord, ResolveUrl } from "korvale";
import { drawTiles, findTiles, loadSpriteMap, readSpriteMapOptions } from "../../sprite-maps.ts";
import { type ExportedScene, findNew } from "./exported-scene.ts";

/** The plane of a sprite map is a child of its node. If its atlas is missing, only this map is left out. */
export async function readSpriteMaps(exported: ExportedScene): Promise<void> {
	const { scene, record, rootUrl } = exported;
	const stored = ((record.transformNodes ?? []) as PlainRecord[]).filter((node) => node.isSpriteMap && node.atlasJsonRelativePath);
	await Promise.all(
		stored.map(async ({ id, name, atlasJsonRelativePath, tiles = [], options }) => {
			try {
				const map = await loadSpriteMap(name, ResolveUrl(atlasJsonRelativePath, rootUrl), rootUrl, readSpriteMapOptions(options), scene);
				const node = findNew(scene.transformNodes, id, exported);
				if (node) {
					map.outputPlane.parent = node;
					findTiles(tiles, map.atlasJSON);
					drawTiles(map, tiles);
					castShadows(map.outputPlane, id, exported);
				} else {
					map.dispose();
				}
			} catch (error) {
				console.error(`The atlas of "${name}" can't be loaded: ${GetReason(error)}`);
			}
		}),
	);
}

/** Lights name the node among their casters, since there was no plane when they were loaded. */
function castShadows(plane: Mesh, id: string, { scene, record }: ExportedScene) {
	for (const { lightId, cameraId, renderList } of (record.shadowGenerators ?? []) as PlainRecord[]) {
		if (renderList?.includes(id)) {
			scene.getLightById(lightId)?.getShadowGenerator(scene.getCameraById(cameraId))?.addShadowCaster(plane, false);
		}
	}
}
