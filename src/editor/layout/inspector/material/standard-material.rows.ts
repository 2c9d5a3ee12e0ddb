/*
 * Describes the inspector of standard materials as one table of sections, from the general
 * settings through textures and colors to the rarely grouped rest. The rows name properties of the
 * material itself, and no part of it is bound separately here. Rows that PBR materials show as
 * well, such as those for parallax, ambient textures, intensities and depth, come from the common
 * rows, so a change there reaches both inspectors.
 */
import type { StandardMaterial } from "korvale";
import { isStandardMaterial } from "../../../../tools/guards/material.ts";
import type { ObjectInspector } from "../object-inspector.ts";
import {
	alphaModeRow,
	alphaRow,
	ambientRows,
	depthRows,
	detailMapSection,
	intensityRows,
	materialSection,
	parallaxRows,
	transparencyModeRow,
} from "./common-rows.ts";

/**
 * The guard decides which objects get this table, and the property names rely on it. Switches
 * nested under a texture row, such as "Invert X", edit the material and not the texture. Specular
 * power has a lower limit of 0 and no upper one.
 */
export const inspector: ObjectInspector<StandardMaterial> = {
	accepts: isStandardMaterial,
	rows: [
		materialSection([alphaRow, alphaModeRow, transparencyModeRow]),
		{
			kind: "section",
			title: "Material Textures",
			rows: [
				{
					kind: "texture",
					label: "Diffuse Texture",
					property: "diffuseTexture",
					rows: [{ kind: "switch", label: "Use Alpha", property: "useAlphaFromDiffuseTexture" }],
				},
				{
					kind: "texture",
					label: "Bump Texture",
					property: "bumpTexture",
					rows: [
						{ kind: "switch", label: "Invert X", property: "invertNormalMapX" },
						{ kind: "switch", label: "Invert Y", property: "invertNormalMapY" },
						...parallaxRows,
					],
				},
				{ kind: "texture", label: "Specular Texture", property: "specularTexture" },
				{
					kind: "texture",
					label: "Ambient Texture",
					property: "ambientTexture",
					rows: ambientRows,
				},
				{ kind: "texture", label: "Opacity Texture", property: "opacityTexture" },
				{ kind: "texture", label: "Emissive Texture", property: "emissiveTexture" },
				{ kind: "texture", label: "Reflection Texture", property: "reflectionTexture", acceptCubeTexture: true },
			],
		},
		{
			kind: "section",
			title: "Material Colors",
			rows: [
				{ kind: "color", label: "Diffuse", property: "diffuseColor" },
				{ kind: "color", label: "Specular", property: "specularColor" },
				{ kind: "color", label: "Ambient", property: "ambientColor" },
				{ kind: "color", label: "Emissive", property: "emissiveColor" },
			],
		},
		{
			kind: "section",
			title: "Specular Properties",
			rows: [{ kind: "number", label: "Specular Power", property: "specularPower", min: 0 }, ...intensityRows],
		},
		detailMapSection,
		{
			kind: "section",
			title: "Misc",
			rows: [
				{ kind: "switch", label: "Disable Lighting", property: "disableLighting" },
				{ kind: "switch", label: "Use Specular Over Alpha", property: "useSpecularOverAlpha" },
				{ kind: "switch", label: "Separate Culling Pass", property: "separateCullingPass" },
				...depthRows,
			],
		},
	],
};
