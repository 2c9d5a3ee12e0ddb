import { CascadedShadowGenerator, type Light, ShadowGenerator } from "korvale";
import { isDirectionalLight, isPointLight } from "../../tools/guards/nodes.ts";
import { isCascadedShadowGenerator } from "../../tools/guards/shadows.ts";
import { listCasters, noteCasters, renewCasters } from "../../tools/light/casters.ts";
import { updatePointLightShadowMapRenderListPredicate } from "../../tools/light/shadows.ts";
import { ensureNodeMetadata } from "../../tools/node/metadata.ts";
import type { ListValue } from "../fields/list.tsx";
import { SwitchedOff } from "../fields/switched-off.ts";

/** The fields for the shadows of a light. Switching back to a previous generator restores all of its settings. */
export class LightShadows {
	constructor(readonly light: Light) {}

	get generator(): ShadowGenerator | null {
		return this.light.getShadowGenerator();
	}

	set generator(generator: ShadowGenerator | null) {
		noteCasters([this.light]);
		this.generator?.detach();
		generator?.attach();
		renewCasters(this.light.getScene());
	}

	get mapSize(): number | undefined {
		return this.generator?.getShadowMap()?.getRenderSize();
	}

	set mapSize(size: number | undefined) {
		this.generator?.getShadowMap()?.resize(size ?? defaultSize);
	}

	get refreshRate(): number | undefined {
		return this.generator?.getShadowMap()?.refreshRate;
	}

	set refreshRate(rate: number | undefined) {
		const map = this.generator?.getShadowMap();
		if (map && rate !== undefined) {
			map.refreshRate = rate;
			ensureNodeMetadata(this.light)["refreshRate"] = rate;
		}
	}
}

const defaultSize = 1024;

/** Of its casters, only what is none is remembered: meshes that come later cast shadows, too. */
function readGenerator(generator: ShadowGenerator) {
	const casters = generator.getShadowMap()?.renderList;
	const possible = casters ? listCasters(generator.getLight().getScene()) : [];
	const chosen = new Set(casters);
	return { record: generator.serialize(), shadowless: new WeakSet(possible.filter((mesh) => !chosen.has(mesh))) };
}

const switchedOff = new SwitchedOff<ReturnType<typeof readGenerator>>();

/** Converts between a light's generator and the items of the list. */
export const generatorTypes = ({ light }: LightShadows) => ({
	show: typeOf,
	store: (type: ListValue) => {
		const present = light.getShadowGenerator();
		// Only directional lights can have cascades.
		const possible = type === "cascaded" && !isDirectionalLight(light) ? "classic" : type;
		if (possible === typeOf(present)) {
			return present;
		}
		const make = (last?: ReturnType<typeof readGenerator>) => makeGenerator(light, possible === "cascaded", last);
		return switchedOff.convert({ owner: light, find: () => present, read: readGenerator, make }).store(possible !== "none");
	},
});

const typeOf = (generator: ShadowGenerator | null) =>
	generator ? (isCascadedShadowGenerator(generator) ? "cascaded" : "classic") : "none";

/** Creates a generator with the size and casters of the previous one, or with all values of the one that was switched off last. */
function makeGenerator(light: Light, isCascaded: boolean, last?: ReturnType<typeof readGenerator>): ShadowGenerator {
	const formerMap = light.getShadowGenerator()?.getShadowMap();
	const generator = createShadows(light, isCascaded, formerMap?.getRenderSize() ?? last?.record["mapSize"]);
	const map = generator.getShadowMap()!; // as below
	if (formerMap) {
		map.renderList = formerMap.renderList?.slice() ?? null;
	} else if (last) {
		const casters = map.renderList!.filter((mesh) => !last.shadowless.has(mesh)); // all, by default
		generator._readRecord(last.record);
		map.renderList = casters;
	}
	return generator;
}

/**
 * Creates a generator for a light, with all meshes as casters. The previous one is detached but not disposed, since an undo step
 * may refer to it.
 */
export function createShadows(light: Light, isCascaded: boolean, mapSize = defaultSize): ShadowGenerator {
	const former = light.getShadowGenerator();
	noteCasters([light]);
	// The constructor would dispose it.
	former?.detach();
	const Generator = isCascaded ? CascadedShadowGenerator : ShadowGenerator;
	const generator = new Generator(mapSize, light, true);
	// If two people give a light shadows, or one changes the type of those that the other edits, both write the same file.
	generator.id = former?.id ?? light.id;
	if (isCascadedShadowGenerator(generator)) {
		Object.assign(generator, { lambda: 1, depthClamp: true, autoCalcDepthBounds: true, autoCalcDepthBoundsRefreshRate: 60 });
	}
	if (!isPointLight(light)) {
		generator.usePercentageCloserFiltering = true;
		generator.filteringQuality = ShadowGenerator.QUALITY_HIGH;
	}
	generator.transparencyShadow = true;
	generator.enableSoftTransparentShadow = true;
	generator.getShadowMap()!.renderList = listCasters(light.getScene()); // a new generator has a map
	updatePointLightShadowMapRenderListPredicate(light);
	return generator;
}
