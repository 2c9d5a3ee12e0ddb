import { CascadedShadowGenerator, type PlainRecord, RenderTargetTexture, type Scene, ShadowGenerator } from "korvale";
import { getAllLights } from "../tools/light/cluster.ts";
import { keepOwn } from "../tools/scene/contents.ts";
import { fileForEach } from "./files/file-for-each.ts";
import { rememberMissingElements, restoreMissingReferences } from "./files/missing-references.ts";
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
		const isFound = (id: string) => casters.has(id);
		rememberMissingElements<string>(generator, record.renderList, isFound, (saved: PlainRecord) => saved.renderList);
	}
	return generator;
}

/** Without the meshes of linked scenes: a load adds these again, and their ids may be different then. */
function writeShadowGenerator(generator: ShadowGenerator): PlainRecord {
	const record = generator.serialize();
	const casters = generator.getShadowMap()?.renderList;
	record.renderList = casters ? keepOwn(casters).map(({ id }) => id) : null;
	restoreMissingReferences(generator, record);
	return record;
}

/** Shadow generators attach themselves to lights, so lights are read first. */
export const shadowGenerator: ObjectKind<ShadowGenerator> = {
	classNames: ["ShadowGenerator", "CascadedShadowGenerator"],
	list: listShadowGenerators,
	file: fileForEach({
		folder: "shadowGenerators",
		words: "shadow generator",
		describe: (generator) => `shadow generator for light ${generator.getLight().name}`,
		read: (record, { scene }) => readShadowGenerator(record, scene),
		write: writeShadowGenerator,
		unordered: ["renderList"],
	}),
};
