/*
 * Recreates each shadow generator with the class that its record names, then sets the refresh rate
 * of its shadow map and compares the saved casters with those that the map really holds.
 */
import { CascadedShadowGenerator, type PlainRecord, RenderTargetTexture, ShadowGenerator } from "korvale";
import { rememberMissingElements } from "../missing-references.ts";
import { createReader } from "./read-objects.ts";

/** They attach themselves to their lights, so these are read before. */
export const loadShadowGenerators = createReader({
	folder: "shadowGenerators",
	words: "shadow generator",
	parse(record, scene) {
		const Type = record.className === "CascadedShadowGenerator" ? CascadedShadowGenerator : ShadowGenerator;
		const generator = Type.Parse(record, scene);
		const shadowMap = generator?.getShadowMap();
		if (generator && shadowMap) {
			// Only a missing rate falls back to rendering in every frame: a stored 0 is kept,
			// since `??` replaces just null and undefined.
			shadowMap.refreshRate = record.refreshRate ?? RenderTargetTexture.REFRESHRATE_RENDER_ONEVERYFRAME;
			const casters = new Set(shadowMap.renderList?.map((mesh) => mesh.id));
			const isFound = (id: string) => casters.has(id);
			rememberMissingElements<string>(generator, record.renderList, isFound, (saved: PlainRecord) => saved.renderList);
		}
		return generator;
	},
});
