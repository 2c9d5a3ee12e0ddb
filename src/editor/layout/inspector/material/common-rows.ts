import { type DetailMapConfiguration, Material } from "korvale";
import type { EditorWindow } from "../../../editor-window.ts";
import { on, type Row } from "../../../fields/row-kinds.ts";
import { alphaModes } from "../alpha-modes.ts";
import { MaterialUtilities } from "./utilities.tsx";

// Rows that the materials' tables share.

const transparencyModes = [
	{ text: "None", value: null },
	{ text: "Opaque", value: Material.MATERIAL_OPAQUE },
	{ text: "Alpha Test", value: Material.MATERIAL_ALPHATEST },
	{ text: "Alpha Blend", value: Material.MATERIAL_ALPHABLEND },
	{ text: "Alpha Test and Blend", value: Material.MATERIAL_ALPHATESTANDBLEND },
];

export const alphaRow: Row<Material> = { kind: "number", label: "Alpha", property: "alpha", min: 0, max: 1 };
export const alphaModeRow: Row<Material> = { kind: "list", label: "Alpha Mode", property: "alphaMode", items: alphaModes };
export const transparencyModeRow: Row<Material> = {
	kind: "list",
	label: "Transparency Mode",
	property: "transparencyMode",
	items: transparencyModes,
};

/** The first section of every material; `more` stands between the culling and the buttons. */
export const materialSection = (more: readonly Row<Material>[] = [], last: readonly Row<Material>[] = []): Row<Material> => ({
	kind: "section",
	title: "Material",
	label: (material) => material.getClassName(),
	rows: [
		{ kind: "text", label: "Name", property: "name" },
		{ kind: "switch", label: "Back Face Culling", property: "backFaceCulling" },
		...more,
		{ kind: "component", component: MaterialUtilities },
		...last,
	],
});

/** Parts of a material don't know the scene in which a dropped texture is made. */
export const sceneOf = (_part: object, editor: EditorWindow) => editor.layout.preview.scene!;

const isEnabled = (part: { isEnabled: boolean }) => part.isEnabled;

const detailRows: Row<DetailMapConfiguration>[] = [
	{ kind: "switch", label: "Enabled", property: "isEnabled" },
	{ kind: "texture", label: "Texture", property: "texture", hideLevel: true, scene: sceneOf, when: isEnabled },
	{ kind: "number", label: "Diffuse Blend Level", property: "diffuseBlendLevel", min: 0, max: 1, step: 0.01, when: isEnabled },
	{ kind: "number", label: "Bump Level", property: "bumpLevel", min: 0, max: 1, step: 0.01, when: isEnabled },
	{ kind: "number", label: "Roughness Blend Level", property: "roughnessBlendLevel", min: 0, max: 1, step: 0.01, when: isEnabled },
];

export const detailMapSection: Row<{ detailMap: DetailMapConfiguration }> = {
	kind: "section",
	title: "Detail Map",
	rows: [on((material) => material.detailMap, detailRows)],
};
