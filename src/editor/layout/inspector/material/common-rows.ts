/*
 * Holds the inspector rows that several material tables have in common, written as plain data. A
 * table starts with materialSection, hands it the rows to stand before and after the utilities,
 * and then places or spreads the other rows in sections of its own. Conditions in `when` look only
 * at the object being edited. Rows for a nested object, such as the detail map, reach it through
 * `on` and take their scene from the editor.
 */
import { type DetailMapConfiguration, Material, type PBRMaterial, type StandardMaterial } from "korvale";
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
/**
 * "None" stands for null and not for MATERIAL_OPAQUE, so a material without a mode of its own
 * stays distinct from one that is set to opaque.
 */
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
	// Asks the material itself, so one shared section can name the class of whichever material is
	// shown.
	label: (material) => material.getClassName(),
	rows: [
		{ kind: "text", label: "Name", property: "name" },
		{ kind: "switch", label: "Back Face Culling", property: "backFaceCulling" },
		...more,
		{ kind: "component", component: MaterialUtilities },
		...last,
	],
});

/** How meshes of this material stand in depth and fog. */
export const depthRows: Row<Material>[] = [
	{ kind: "number", label: "Z Offset", property: "zOffset" },
	{ kind: "number", label: "Z Offset Units", property: "zOffsetUnits" },
	{ kind: "switch", label: "Fog Enabled", property: "fogEnabled" },
];

type LitMaterial = StandardMaterial | PBRMaterial;

/**
 * Occlusion and scale bias depend on useParallax. The conditions only read that switch, so turning
 * it off resets neither value.
 */
export const parallaxRows: Row<LitMaterial>[] = [
	{ kind: "switch", label: "Use Parallax", property: "useParallax" },
	{ kind: "switch", label: "Use Parallax Occlusion", property: "useParallaxOcclusion", when: ({ useParallax }) => useParallax },
	{ kind: "number", label: "Parallax Scale Bias", property: "parallaxScaleBias", when: ({ useParallax }) => useParallax },
];

/**
 * The gray scale switch also matters to mergeIntoOrm: when it is on, occlusion is taken from the
 * red channel alone, otherwise from a grey reading of the picture.
 */
export const ambientRows: Row<LitMaterial>[] = [
	{ kind: "switch", label: "Use Gray Scale", property: "useAmbientInGrayScale" },
	{ kind: "number", label: "Strength", property: "ambientTextureStrength", min: 0 },
];

/**
 * Only the lower end is limited: an intensity of 3 is within range, -1 is not.
 */
export const intensityRows: Row<LitMaterial>[] = [
	{ kind: "number", label: "Direct Intensity", property: "directIntensity", min: 0 },
	{ kind: "number", label: "Environment Intensity", property: "environmentIntensity", min: 0 },
	{ kind: "number", label: "Emissive Intensity", property: "emissiveIntensity", min: 0 },
	{ kind: "number", label: "Specular Intensity", property: "specularIntensity", min: 0 },
];

/** Nested objects of a material don't know the scene in which a dropped texture must be created. */
export const sceneOf = (_part: object, editor: EditorWindow) => editor.layout.preview.scene!;

const isEnabled = (part: { isEnabled: boolean }) => part.isEnabled;

/**
 * The object of these rows is the configuration, not the material, which is why the texture row
 * needs sceneOf. The switch has no condition of its own; with one, a disabled detail map could not
 * be enabled again here.
 */
const detailRows: Row<DetailMapConfiguration>[] = [
	{ kind: "switch", label: "Enabled", property: "isEnabled" },
	{ kind: "texture", label: "Texture", property: "texture", hideLevel: true, scene: sceneOf, when: isEnabled },
	{ kind: "number", label: "Diffuse Blend Level", property: "diffuseBlendLevel", min: 0, max: 1, step: 0.01, when: isEnabled },
	{ kind: "number", label: "Bump Level", property: "bumpLevel", min: 0, max: 1, step: 0.01, when: isEnabled },
	{ kind: "number", label: "Roughness Blend Level", property: "roughnessBlendLevel", min: 0, max: 1, step: 0.01, when: isEnabled },
];

/**
 * Asks for nothing but a detailMap, so tables of different material classes can use it.
 */
export const detailMapSection: Row<{ detailMap: DetailMapConfiguration }> = {
	kind: "section",
	title: "Detail Map",
	rows: [on((material) => material.detailMap, detailRows)],
};
