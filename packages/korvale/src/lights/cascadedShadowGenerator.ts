import type { PlainRecord } from "../misc/plainRecord.ts";
import type { Scene } from "../scene/scene.ts";
import { parseShadowGenerator, ShadowGenerator } from "./shadowGenerator.ts";

/** For directional lights: several shadow maps for increasing distances, so that near shadows are detailed and far ones still visible. */
export class CascadedShadowGenerator extends ShadowGenerator {
	static override serializedFields: Record<string, "value"> = {
		lambda: "value",
		numCascades: "value",
		stabilizeCascades: "value",
		depthClamp: "value",
		autoCalcDepthBounds: "value",
		autoCalcDepthBoundsRefreshRate: "value",
		cascadeBlendPercentage: "value",
		penumbraDarkness: "value",
		shadowMaxZ: "value",
	};

	/** 0: all cascades have the same length. 1: each is longer than the one before. */
	lambda = 0.5;
	numCascades = 4;
	/** Prevents shadows from flickering when the camera moves, but makes them coarser. */
	stabilizeCascades = false;
	/** Saved with the light, but has no effect: the maps contain casters at any depth, so nothing has to be clamped to the near plane. */
	depthClamp = true;
	/** The cascades end at the last caster. Otherwise, they always reach to `shadowMaxZ`. */
	autoCalcDepthBounds = true;
	/**
	 * Saved with the light, but has no effect. The bounds are always computed from those of the casters, which is fast enough for
	 * every frame.
	 */
	autoCalcDepthBoundsRefreshRate = 1;
	cascadeBlendPercentage = 0.1;
	penumbraDarkness = 1;
	/** The distance from the camera up to which there are shadows. */
	shadowMaxZ = 10000;

	override getClassName(): string {
		return "CascadedShadowGenerator";
	}

	static override Parse(record: PlainRecord, scene: Scene): CascadedShadowGenerator | null {
		return parseShadowGenerator(CascadedShadowGenerator, record, scene);
	}
}
