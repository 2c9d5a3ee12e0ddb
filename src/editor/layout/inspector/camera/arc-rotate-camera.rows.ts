/*
 * Declares what the inspector shows for an arc-rotate camera: a type guard for the objects it
 * accepts, and its rows in order. Title, mode and view rows are shared with other cameras.
 */
import type { ArcRotateCamera } from "korvale";
import { isArcRotateCamera } from "../../../../tools/guards/nodes.ts";
import { on } from "../../../fields/row-kinds.ts";
import { lengthStep, nameRow } from "../common-rows.ts";
import { CustomMetadataInspector } from "../custom-metadata.tsx";
import type { ObjectInspector } from "../object-inspector.ts";
import { scriptsRow } from "../script/script.tsx";
import { modeSection, titleRow, viewSection } from "./common-rows.tsx";
import { getOrbit } from "./orbit-target.ts";

/**
 * The target is edited through getOrbit, whose writes start from the original orbit, so that undo
 * is exact. Alpha, beta and radius are written to the camera itself, after which getOrbit makes a
 * new object.
 */
export const inspector: ObjectInspector<ArcRotateCamera> = {
	accepts: isArcRotateCamera,
	rows: [
		titleRow("Arc-Rotate Camera"),
		{ kind: "section", title: "Common", rows: [nameRow] },
		{
			kind: "section",
			title: "Transforms",
			rows: [
				on(getOrbit, [{ kind: "vector", label: "Target", property: "target", step: lengthStep }]),
				{ kind: "number", label: "Alpha", property: "alpha", asDegrees: true, step: 0.1 },
				{ kind: "number", label: "Beta", property: "beta", asDegrees: true, step: 0.1 },
				{ kind: "number", label: "Radius", property: "radius", min: 0, step: lengthStep },
			],
		},
		modeSection,
		viewSection,
		scriptsRow,
		{ kind: "component", component: CustomMetadataInspector },
	],
};
