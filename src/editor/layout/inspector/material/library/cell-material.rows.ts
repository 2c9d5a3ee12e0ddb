/*
 * Describes the inspector of a CellMaterial: the shared section with all three transparency rows,
 * then the cell and lighting settings.
 */
import type { CellMaterial } from "korvale-materials";
import { ofClass } from "../../../../../tools/guards/class-name.ts";
import type { ObjectInspector } from "../../object-inspector.ts";
import { alphaModeRow, alphaRow, materialSection, transparencyModeRow } from "../common-rows.ts";

/**
 * The class is imported only as a type, so `accepts` goes by the name in the string, which must
 * stay equal to the material's class name.
 */
export const inspector: ObjectInspector<CellMaterial> = {
	accepts: ofClass<CellMaterial>("CellMaterial"),
	rows: [
		materialSection([alphaRow, alphaModeRow, transparencyModeRow]),
		{
			kind: "section",
			title: "Cell",
			rows: [
				{ kind: "switch", label: "High Level", property: "computeHighLevel" },
				{ kind: "texture", label: "Texture", property: "diffuseTexture", hideLevel: true },
				{ kind: "color", label: "Color", property: "diffuseColor" },
			],
		},
		{ kind: "section", title: "Misc", rows: [{ kind: "switch", label: "Disable Lighting", property: "disableLighting" }] },
	],
};
