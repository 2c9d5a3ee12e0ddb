/*
 * Declares the inspector for free cameras as a type guard and a list of rows in order. The
 * sections hold fields bound to properties, while the keys and the custom metadata are whole
 * components; that of the keys notes its edits by itself.
 */
import type { FreeCamera } from "korvale";
import { isFreeCamera } from "../../../../tools/guards/nodes.ts";
import { nameRow, positionRow, rotationRow } from "../common-rows.ts";
import { CustomMetadataInspector } from "../custom-metadata.tsx";
import type { ObjectInspector } from "../object-inspector.ts";
import { scriptsRow } from "../script/script.tsx";
import { modeSection, titleRow, viewSection } from "./common-rows.tsx";
import { CameraKeys } from "./keys.tsx";

/**
 * Inertia ends at 0.99, just short of 1. The rotation is edited through the angles that
 * rotationRow gets, not directly on the camera.
 */
export const inspector: ObjectInspector<FreeCamera> = {
	accepts: isFreeCamera,
	rows: [
		titleRow("Free Camera"),
		{ kind: "section", title: "Common", rows: [nameRow, { kind: "number", label: "Speed", property: "speed" }] },
		{ kind: "section", title: "Transforms", rows: [positionRow, rotationRow] },
		viewSection,
		modeSection,
		{
			kind: "section",
			title: "Camera",
			rows: [
				{ kind: "number", label: "Speed", property: "speed", min: 0 },
				{ kind: "number", label: "Inertia", property: "inertia", min: 0, max: 0.99 },
				{ kind: "number", label: "Angular Sensibility", property: "angularSensibility", min: 0 },
			],
		},
		scriptsRow,
		{ kind: "component", component: CameraKeys },
		{ kind: "component", component: CustomMetadataInspector },
	],
};
