import { CascadedShadowGenerator, type Node, type PlainRecord, RenderTargetTexture, type Scene, ShadowGenerator } from "korvale";
import { isSpriteMapNode } from "../tools/guards/sprites.ts";
import { getAllLights } from "../tools/light/cluster.ts";
import { byAge, findOwn, getOwner, keepOwn, listShown } from "../tools/scene/contents.ts";
import { fileForEach } from "./files/file-for-each.ts";
import { rememberMissingElements } from "./files/missing-references.ts";
import type { ObjectKind } from "./kind.ts";

const listShadowGenerators = (scene: Scene) => getAllLights(scene).flatMap((light) => [...(light.getShadowGenerators()?.values() ?? [])]);

/** Null: its light is missing. */
export function readShadowGenerator(record: PlainRecord, scene: Scene): ShadowGenerator | null {
	const Type = record.className === "CascadedShadowGenerator" ? CascadedShadowGenerator : ShadowGenerator;
	const generator = Type.Parse(record, scene);
	const shadowMap = generator?.getShadowMap();
	if (generator && shadowMap) {
		shadowMap.refreshRate = record.refreshRate ?? RenderTargetTexture.REFRESHRATE_RENDER_ONEVERYFRAME;
		const casters = new Set(shadowMap.renderList?.map((mesh) => mesh.id));
		const findMap = (id: string) => [findOwn(scene, "transformNodes", "id", id)].find(isSpriteMapNode);
		const isFound = (id: string) => casters.has(id) || findMap(id) !== undefined;
		rememberMissingElements<string>(generator, record.renderList, isFound, (saved: PlainRecord) => saved.renderList);
		// Planes that come later add themselves.
		const others: string[] = (record.renderList ?? []).filter((id: string) => !casters.has(id));
		shadowMap.renderList?.push(...others.flatMap((id) => findMap(id)?.outputPlane ?? []));
	}
	return generator;
}

/**
 * What files and games name. The planes of sprite maps are made anew at each load, maybe later, so the maps stand for them: all that
 * the light can reach cast shadows.
 */
export function listStoredCasters(generator: ShadowGenerator): Node[] | null {
	const casters = generator.getShadowMap()?.renderList;
	if (!casters) {
		return null;
	}
	const light = generator.getLight();
	const owner = getOwner(light);
	const maps = listShown(light.getScene(), "transformNodes").filter(isSpriteMapNode);
	const planes = new Set<Node | null>(maps.map(({ outputPlane }) => outputPlane));
	return [...casters.filter((mesh) => !planes.has(mesh)), ...maps.filter((map) => !owner || getOwner(map) === owner)].sort(byAge);
}

/** Without the meshes of linked scenes: a load adds these again, and their ids may be different then. */
function writeShadowGenerator(generator: ShadowGenerator): PlainRecord {
	const record = generator.serialize();
	const casters = listStoredCasters(generator);
	record.renderList = casters && keepOwn(casters).map(({ id }) => id);
	return record;
}

/** They attach themselves to lights, and name what casts shadows. */
export const shadowGenerator: ObjectKind<ShadowGenerator> = {
	classNames: ["ShadowGenerator", "CascadedShadowGenerator"],
	list: listShadowGenerators,
	file: fileForEach({
		folder: "shadowGenerators",
		words: "shadow generator",
		describe: (generator) => `shadow generator for light ${generator.getLight().name}`,
		read(record, { scene, lists }) {
			const known = lists.getLightById(record.lightId)?.getShadowGenerator(lists.getCameraById(record.cameraId));
			if (known) {
				throw new Error(`"${known.getLight().name}" has another one already, as after a merge. Remove one of the two files`);
			}
			return readShadowGenerator(record, scene);
		},
		write: writeShadowGenerator,
	}),
};
