/*
 * Shows and edits the decal record in a mesh's metadata, and warns when the mesh that the decal
 * belongs on can't be found.
 */
import type { Mesh, PlainRecord } from "korvale";
import { getDecalSource, projectDecal } from "../../../../tools/mesh/decal.ts";
import { on, type Row } from "../../../fields/row-kinds.ts";
import { getProxy } from "./geometry/proxy.ts";

function getDecal(mesh: Mesh): PlainRecord | null {
	const record = mesh.metadata?.["decal"];
	// Each proxy made here writes to the same record, so one from an earlier redraw still works; a
	// mesh without the record gives null.
	return record ? getProxy(record, () => projectDecal(mesh)) : null;
}

/** Whatever it edits projects the decal anew. */
export const decalSection: Row<Mesh> = {
	kind: "section",
	title: "Decal",
	when: (mesh) => Boolean(mesh.metadata?.["decal"]),
	rows: [
		on(getDecal, [
			{ kind: "number", label: "Width", property: "sizeX", step: 1 },
			{ kind: "number", label: "Height", property: "sizeY", step: 1 },
			{ kind: "number", label: "Angle", property: "angle", asDegrees: true, step: 0.1 },
		]),
		{
			kind: "info",
			text: () => "⚠ Source mesh not found.",
			when: (mesh) => getDecalSource(mesh) === null,
		},
	],
};
