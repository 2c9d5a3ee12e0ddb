/*
 * Describes the ambient occlusion section as data, with `effectRows` joining the rows to the
 * `ssao` effect. Dividers split them into the occlusion itself, its depth tolerances and the blur
 * that follows. No row sets a `min` or `max`, so these declarations put no limit on what is
 * entered.
 */
import type { Scene } from "korvale";
import { ssao } from "../../../../../tools/rendering/edited-effects.ts";
import type { Row } from "../../../../fields/row-kinds.ts";
import { effectRows } from "./effect-rows.ts";

export const ssaoSection: Row<Scene> = {
	kind: "section",
	title: "SSAO2",
	rows: [
		effectRows(ssao, [
			{ kind: "number", label: "Radius", property: "radius" },
			{ kind: "number", label: "Total Strength", property: "totalStrength" },
			{ kind: "number", label: "Max Z", property: "maxZ", step: 1 },
			{ kind: "divider" },
			{ kind: "number", label: "Min Z Aspect", property: "minZAspect" },
			{ kind: "number", label: "epsilon", property: "epsilon" },
			{ kind: "divider" },
			{ kind: "number", label: "Bilateral Samples", property: "bilateralSamples", step: 1 },
			{ kind: "number", label: "Bilateral Soften", property: "bilateralSoften" },
			{ kind: "number", label: "Bilateral Tolerance", property: "bilateralTolerance" },
			{ kind: "switch", label: "Bypass Blur", property: "bypassBlur" },
			{ kind: "switch", label: "Expensive Blur", property: "expensiveBlur" },
		]),
	],
};
