/*
 * Connects multi-materials to the inspector: the guard picks them, and one component draws the
 * whole panel.
 */
import type { MultiMaterial } from "korvale";
import { isMultiMaterial } from "../../../../tools/guards/material.ts";
import type { ObjectInspector } from "../object-inspector.ts";
import { MaterialParts } from "./parts.tsx";

export const inspector: ObjectInspector<MultiMaterial> = {
	accepts: isMultiMaterial,
	rows: [{ kind: "component", component: MaterialParts }],
};
