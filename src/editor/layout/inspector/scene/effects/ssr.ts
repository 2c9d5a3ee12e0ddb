/*
 * Describes the section for screen space reflections as data, with `effectRows` joining the rows
 * to the `ssr` effect. Dividers separate the tracing of rays, the roughness and blur, the
 * switches, and the sampling settings. Each `property` has to match the effect's own spelling,
 * which differs from the label in places: "Backface Depth Texture Sample" edits
 * `backfaceDepthTextureDownsample`.
 */
import type { Scene } from "korvale";
import { ssr } from "../../../../../tools/rendering/edited-effects.ts";
import type { Row } from "../../../../fields/row-kinds.ts";
import { lengthStep } from "../../common-rows.ts";
import { effectRows } from "./effect-rows.ts";

/**
 * Limits differ by row. The sampling settings at the end are whole numbers with both bounds, such
 * as 1 to 5 for the blur and 1 to 3 for the collision skip. Roughness stays within 0 to 1,
 * thickness is unbounded, and the distance takes its step from the shared `lengthStep`.
 */
export const ssrSection: Row<Scene> = {
	kind: "section",
	title: "Reflections",
	rows: [
		effectRows(ssr, [
			{ kind: "number", label: "Step", property: "step", min: 0 },
			{ kind: "number", label: "Thickness", property: "thickness" },
			{ kind: "number", label: "Strength", property: "strength", min: 0 },
			{ kind: "number", label: "Reflection Specular Falloff Exponent", property: "reflectionSpecularFalloffExponent", min: 0 },
			{ kind: "number", label: "Max Steps", property: "maxSteps", min: 0 },
			{ kind: "number", label: "Max Distance", property: "maxDistance", min: 0, step: lengthStep },
			{ kind: "divider" },
			{ kind: "number", label: "Roughness Factors", property: "roughnessFactor", min: 0, max: 1 },
			{ kind: "number", label: "Reflectivity Threshold", property: "reflectivityThreshold", min: 0 },
			{ kind: "number", label: "Blur Dispersion Strength", property: "blurDispersionStrength", min: 0 },
			{ kind: "divider" },
			{ kind: "switch", label: "Clip To Frustum", property: "clipToFrustum" },
			{ kind: "switch", label: "Enable Smooth Reflections", property: "enableSmoothReflections" },
			{ kind: "switch", label: "Enable Automatic Thickness Computation", property: "enableAutomaticThicknessComputation" },
			{ kind: "switch", label: "Attenuate Facing Camera", property: "attenuateFacingCamera" },
			{ kind: "switch", label: "Attenuate Screen Borders", property: "attenuateScreenBorders" },
			{ kind: "switch", label: "Attenuate Intersection Distance", property: "attenuateIntersectionDistance" },
			{ kind: "switch", label: "Attenuate Backface Reflection", property: "attenuateBackfaceReflection" },
			{ kind: "divider" },
			{ kind: "number", label: "Blur Down Sample", property: "blurDownsample", step: 1, min: 1, max: 5 },
			{ kind: "number", label: "Self Collision Num Skip", property: "selfCollisionNumSkip", step: 1, min: 1, max: 3 },
			{ kind: "number", label: "SSR Down Sample", property: "ssrDownsample", step: 1, min: 1, max: 5 },
			{ kind: "number", label: "Backface Depth Texture Sample", property: "backfaceDepthTextureDownsample", step: 1, min: 1, max: 5 },
		]),
	],
};
