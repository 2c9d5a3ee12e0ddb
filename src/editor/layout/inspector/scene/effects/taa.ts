/*
 * Describes the temporal anti-aliasing section as data, with `effectRows` joining the rows to the
 * `taa` effect; the factor is kept within 0.005 to 0.3 and moves in fine steps of 0.001.
 */
import type { Scene } from "korvale";
import { taa } from "../../../../../tools/rendering/edited-effects.ts";
import type { Row } from "../../../../fields/row-kinds.ts";
import { effectRows } from "./effect-rows.ts";

export const taaSection: Row<Scene> = {
	kind: "section",
	title: "Temporal Anti-aliasing (TAA)",
	rows: [
		effectRows(taa, [
			{ kind: "switch", label: "Disable On Camera Move", property: "disableOnCameraMove" },
			{ kind: "switch", label: "Reproject History", property: "reprojectHistory" },
			{ kind: "switch", label: "Clamp History", property: "clampHistory" },
			{ kind: "number", label: "Factor", property: "factor", min: 0.005, max: 0.3, step: 0.001 },
		]),
	],
};
