import type { PlainRecord } from "../misc/plainRecord.ts";
import type { Scene } from "../scene/scene.ts";
import { parseShadowGenerator, ShadowGenerator } from "./shadowGenerator.ts";

/** For directional lights: several maps, one behind the other, so that near shadows are fine and far ones still there. */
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

	/** 0: cascades of equal length. 1: each longer than the one before it. */
	lambda = 0.5;
	numCascades = 4;
	/** Shadows don't shimmer when the camera moves, at the price of coarser ones. */
	stabilizeCascades = false;
	/** Stored with the light, without effect: maps hold casters at any depth exactly, so none has to be clamped to the near plane. */
	depthClamp = true;
	/** Cascades end where the last caster does. Otherwise they always reach as far as `shadowMaxZ`. */
	autoCalcDepthBounds = true;
	/** Stored with the light, without effect. The bounds follow from those of the casters, which cost nothing to ask on every frame. */
	autoCalcDepthBoundsRefreshRate = 1;
	cascadeBlendPercentage = 0.1;
	penumbraDarkness = 1;
	/** How far from the camera shadows reach. */
	shadowMaxZ = 10000;

	override getClassName(): string {
		return "CascadedShadowGenerator";
	}

	static override Parse(record: PlainRecord, scene: Scene): CascadedShadowGenerator | null {
		return parseShadowGenerator(CascadedShadowGenerator, record, scene);
	}
}
