/*
 * Describes the motion blur section as data: `effectRows` joins its rows to the `motionBlur`
 * effect, and only the sample count is bounded, to whole steps from 0.
 */
import type { Scene } from "korvale";
import { motionBlur } from "../../../../../tools/rendering/edited-effects.ts";
import type { Row } from "../../../../fields/row-kinds.ts";
import { effectRows } from "./effect-rows.ts";

export const motionBlurSection: Row<Scene> = {
	kind: "section",
	title: "Motion Blur",
	rows: [
		effectRows(motionBlur, [
			{ kind: "switch", label: "Object Based", property: "isObjectBased" },
			{ kind: "number", label: "Motion Strength", property: "motionStrength" },
			{ kind: "number", label: "Motion Blur Samples", property: "motionBlurSamples", min: 0, step: 1 },
		]),
	],
};
