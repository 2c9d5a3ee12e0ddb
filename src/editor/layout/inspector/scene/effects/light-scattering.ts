/*
 * Describes the light scattering section as data, with no logic of its own beyond one condition.
 * Most rows name a property of the effect that `lightScattering` stands for, and the last one
 * hands over to `EmitterZone`, where a mesh is dropped rather than a value typed.
 */
import type { Scene } from "korvale";
import { lightScattering } from "../../../../../tools/rendering/edited-effects.ts";
import type { Row } from "../../../../fields/row-kinds.ts";
import { effectRows } from "./effect-rows.ts";
import { EmitterZone } from "./emitter-zone.tsx";

export const lightScatteringSection: Row<Scene> = {
	kind: "section",
	title: "Volumetric Light Scattering",
	rows: [
		effectRows(lightScattering, [
			{ kind: "number", label: "Exposure", property: "exposure", min: 0 },
			{ kind: "number", label: "Weight", property: "weight", min: 0 },
			{ kind: "number", label: "Decay", property: "decay", step: 0.001, min: 0 },
			{ kind: "number", label: "Density", property: "density", step: 0.001, min: 0 },
			{ kind: "switch", label: "Invert", property: "invert" },
			{ kind: "switch", label: "Use Custom Mesh Position", property: "useCustomMeshPosition" },
			{
				kind: "vector",
				label: "Custom Mesh Position",
				property: "customMeshPosition",
				step: 1,
				// Tied to the switch above: the position has a use only while that is on.
				when: ({ useCustomMeshPosition }) => useCustomMeshPosition,
			},
			{ kind: "component", component: EmitterZone },
		]),
	],
};
