/*
 * Describes the inspector of a NormalMaterial, which has the shared section and no settings of its
 * own.
 */
import type { NormalMaterial } from "korvale-materials";
import { ofClass } from "../../../../../tools/guards/class-name.ts";
import type { ObjectInspector } from "../../object-inspector.ts";
import { materialSection } from "../common-rows.ts";

export const inspector: ObjectInspector<NormalMaterial> = {
	accepts: ofClass<NormalMaterial>("NormalMaterial"),
	rows: [materialSection()],
};
