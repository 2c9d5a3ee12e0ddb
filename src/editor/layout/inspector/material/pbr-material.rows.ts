/*
 * Describes the inspector of PBR materials as a table of rows, which name the property they edit
 * and, through `when`, the state in which they are shown. Rows for a part of the material, such as
 * sheen, iridescence or image processing, are bound to that part with `on`, so their property
 * names and conditions refer to it and not to the material. Sections shared with other materials
 * come from the common rows. The metallic texture and the metallic and roughness values decide
 * together whether the rows of the specular workflow appear.
 */
import {
	type ImageProcessingConfiguration,
	type IridescenceConfiguration,
	type PBRMaterial,
	type SheenConfiguration,
	TonemappingOperator,
} from "korvale";
import { createElement } from "react";
import { isPBRMaterial } from "../../../../tools/guards/material.ts";
import { on, type Row } from "../../../fields/row-kinds.ts";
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
	sceneOf,
	transparencyModeRow,
} from "./common-rows.ts";
import { TextureMerges } from "./merge/merges.tsx";
import { RoughnessChannel } from "./roughness-channel.ts";
import { subSurfaceRows } from "./sub-surface-rows.ts";

/** A metallic texture replaces the textures and values of the specular workflow. */
const hasNoMetallicTexture = (material: PBRMaterial) => !material.metallicTexture;

/**
 * Rows nested in a texture row belong to that texture but still edit the material. The offer to
 * merge textures stands last, below the slots it reads.
 */
const textureRows: Row<PBRMaterial>[] = [
	{
		kind: "texture",
		label: "Albedo Texture",
		property: "albedoTexture",
		rows: [
			{ kind: "switch", label: "Use Alpha", property: "useAlphaFromDiffuseTexture" },
			{ kind: "number", label: "Alpha Cut Off", property: "alphaCutOff", min: 0, max: 1 },
		],
	},
	{
		kind: "texture",
		label: "Bump Texture",
		property: "bumpTexture",
		rows: [
			{ kind: "switch", label: "Inverse X", property: "invertNormalMapX" },
			{ kind: "switch", label: "Inverse Y", property: "invertNormalMapY" },
			{ kind: "switch", label: "Use Object Space Normal Map", property: "useObjectSpaceNormalMap" },
			...parallaxRows,
			{ kind: "switch", label: "Disable Bump Map", property: "disableBumpMap" },
		],
	},
	{ kind: "texture", label: "Reflectivity Texture", property: "reflectivityTexture", when: hasNoMetallicTexture },
	{ kind: "texture", label: "Micro Surface Texture", property: "microSurfaceTexture", when: hasNoMetallicTexture },
	{
		kind: "texture",
		label: "Ambient Texture",
		property: "ambientTexture",
		rows: [
			...ambientRows,
			{ kind: "number", label: "Impact On Analytical Lights", property: "ambientTextureImpactOnAnalyticalLights", min: 0, max: 1 },
		],
	},
	{ kind: "texture", label: "Opacity Texture", property: "opacityTexture" },
	{ kind: "texture", label: "Reflection Texture", property: "reflectionTexture", acceptCubeTexture: true },
	{
		kind: "texture",
		label: "Metallic Texture",
		property: "metallicTexture",
		rows: [
			{ kind: "switch", label: "Use Roughness from alpha", property: "useRoughnessFromMetallicTextureAlpha" },
			on(
				(material: PBRMaterial) => new RoughnessChannel(material),
				[
					{
						kind: "switch",
						label: "Use Roughness from green",
						property: "channels",
						// The switch edits the pair of flags as one value, although it shows one
						// of them. Putting the former pair back therefore restores the alpha flag
						// as well, which an edit of the green flag alone would lose.
						convert: (roughness) => ({
							// Shows the green flag of the stored pair.
							show: ({ useRoughnessFromMetallicTextureGreen: isUsed }: RoughnessChannel["channels"]) => isUsed,
							// From alpha on and green off, switching on stores alpha off and green
							// on. Switching off again stores both as off, since alpha is no longer
							// set on the material by then.
							store: (isUsed: boolean) => roughness.withGreen(isUsed),
						}),
					},
				],
			),
			{ kind: "switch", label: "Use Metallness From Blue", property: "useMetallnessFromMetallicTextureBlue" },
			{ kind: "switch", label: "Use Ambient From Red", property: "useAmbientOcclusionFromMetallicTextureRed" },
			{
				kind: "number",
				label: "Ambient Strength",
				property: "ambientTextureStrength",
				min: 0,
				// The strength is offered while the red channel of the metallic texture supplies
				// the occlusion.
				when: (material) => material.useAmbientOcclusionFromMetallicTextureRed,
			},
		],
	},
	{
		kind: "texture",
		label: "Metallic Reflectance Texture",
		property: "metallicReflectanceTexture",
		rows: [
			{
				kind: "switch",
				label: "Use Only Metallic From Metallic Reflectance Texture",
				property: "useOnlyMetallicFromMetallicReflectanceTexture",
			},
		],
	},
	{ kind: "texture", label: "Emissive Texture", property: "emissiveTexture" },
	{
		kind: "texture",
		label: "Lightmap Texture",
		property: "lightmapTexture",
		rows: [{ kind: "switch", label: "Use Lightmap As Shadowmap", property: "useLightmapAsShadowmap" }],
	},
	{ kind: "component", component: TextureMerges },
];

/** An optional number: a switch, and the value below it, which starts at 1. */
const optionalNumber = (label: string, property: "metallic" | "roughness"): Row<PBRMaterial>[] => [
	{
		kind: "switch",
		label,
		property,
		convert: { show: (stored: number | null) => stored !== null, store: (isOn: boolean) => (isOn ? 1 : null) },
	},
	{
		kind: "number",
		// Seen, it would stand there twice.
		label: createElement("span", { className: "sr-only" }, label),
		property,
		min: 0,
		max: 1,
		// Compared with null because 0 is a valid value and must keep its row. Switching off
		// stores null and drops the number: 0.4, switched off and on again, comes back as 1.
		when: (material) => material[property] !== null,
	},
];

/**
 * Shared by the iridescence and sheen rows; both configurations have this flag. The "Enabled"
 * switches themselves go without the condition, or a disabled effect could not be switched on
 * again.
 */
const isEnabled = (part: { isEnabled: boolean }) => part.isEnabled;

/**
 * Bound to `material.iridescence`, so `isEnabled` here is the flag of that configuration.
 * `sceneOf` gives the texture rows the scene, which they are told explicitly where the edited
 * object is not the material.
 */
const iridescenceRows: Row<IridescenceConfiguration>[] = [
	{ kind: "switch", label: "Enabled", property: "isEnabled" },
	{ kind: "number", label: "Intensity", property: "intensity", min: 0, when: isEnabled },
	{ kind: "number", label: "Index of Refraction", property: "indexOfRefraction", min: 0, when: isEnabled },
	{ kind: "number", label: "Minimum Thickness", property: "minimumThickness", min: 0, when: isEnabled },
	{ kind: "number", label: "Maximum Thickness", property: "maximumThickness", min: 0, when: isEnabled },
	{ kind: "texture", label: "Intensity Texture", property: "texture", scene: sceneOf, when: isEnabled },
	{ kind: "texture", label: "Thickness Texture", property: "thicknessTexture", scene: sceneOf, when: isEnabled },
];

/**
 * Same pattern as for iridescence, with one dependency more: the switch nested under the tint
 * texture decides whether the roughness texture has a row.
 */
const sheenRows: Row<SheenConfiguration>[] = [
	{ kind: "switch", label: "Enabled", property: "isEnabled" },
	{ kind: "number", label: "Intensity", property: "intensity", min: 0, when: isEnabled },
	{ kind: "color", label: "Color", property: "color", when: isEnabled },
	{
		kind: "texture",
		label: "Tint Texture",
		property: "texture",
		scene: sceneOf,
		when: isEnabled,
		rows: [{ kind: "switch", label: "Use Roughness From Main Texture", property: "useRoughnessFromMainTexture" }],
	},
	{
		kind: "texture",
		label: "Roughness Texture",
		property: "textureRoughness",
		scene: sceneOf,
		// A separate roughness texture is of no use while the roughness is read from the main one,
		// so both conditions must hold.
		when: (sheen) => sheen.isEnabled && !sheen.useRoughnessFromMainTexture,
	},
];

/**
 * True while the material does its own image processing. When a post process applies it, the
 * remaining settings here are hidden and just the first switch stays, which leads back.
 */
const isOwn = (processing: ImageProcessingConfiguration) => !processing.applyByPostProcess;

/**
 * Exposure and contrast carry no `min` or `max`, so these rows set no limit on what is entered.
 */
const imageProcessingRows: Row<ImageProcessingConfiguration>[] = [
	{ kind: "switch", label: "Apply By Post Process", property: "applyByPostProcess" },
	{ kind: "number", label: "Exposure", property: "exposure", when: isOwn },
	{ kind: "number", label: "Contrast", property: "contrast", when: isOwn },
	{ kind: "switch", label: "From Linear Space", property: "fromLinearSpace", when: isOwn },
	{ kind: "switch", label: "Tone Mapping Enabled", property: "toneMappingEnabled", when: isOwn },
	{
		kind: "list",
		label: "Tone Mapping Type",
		property: "toneMappingType",
		items: [
			{ text: "Hable", value: TonemappingOperator.Hable },
			{ text: "Reinhard", value: TonemappingOperator.Reinhard },
			{ text: "Heji Dawson", value: TonemappingOperator.HejiDawson },
			{ text: "Photographic", value: TonemappingOperator.Photographic },
		],
		// This condition replaces the plain `isOwn` of its neighbours, so it has to repeat that
		// test; otherwise the list would still show under a post process whenever tone mapping was
		// left enabled.
		when: (processing) => isOwn(processing) && processing.toneMappingEnabled,
	},
	{ kind: "switch", label: "Dithering Enabled", property: "ditheringEnabled", when: isOwn },
	{
		kind: "number",
		label: "Dithering Intensity",
		property: "ditheringIntensity",
		// Both tests are needed here as well: dithering can stay enabled while a post process has
		// taken over.
		when: (processing) => isOwn(processing) && processing.ditheringEnabled,
	},
];

/**
 * The list of sections is fixed. What varies from one material to the next is decided by the
 * `when` conditions and by the objects that `on` selects.
 */
export const inspector: ObjectInspector<PBRMaterial> = {
	accepts: isPBRMaterial,
	rows: [
		materialSection([alphaRow, alphaModeRow, transparencyModeRow]),
		{ kind: "section", title: "Material Textures", rows: textureRows },
		{
			kind: "section",
			title: "Material Colors",
			rows: [
				{ kind: "color", label: "Albedo", property: "albedoColor" },
				{ kind: "color", label: "Reflectivity", property: "reflectivityColor" },
				{ kind: "color", label: "Reflection", property: "reflectionColor" },
				{ kind: "color", label: "Ambient", property: "ambientColor" },
				{ kind: "color", label: "Emissive", property: "emissiveColor" },
				{
					kind: "color",
					label: "Metallic Reflectance",
					property: "metallicReflectanceColor",
					// A metallic value of 0 still shows this color; null, which the "Metallic"
					// switch stores when it is turned off, hides it.
					when: ({ metallic }) => metallic !== null,
				},
			],
		},
		{
			kind: "section",
			title: "Metallic / Roughness",
			rows: [
				{ kind: "number", label: "Metallic F0 Factor", property: "metallicF0Factor" },
				{ kind: "number", label: "Base Weight", property: "baseWeight", min: 0, max: 1 },
				...optionalNumber("Metallic", "metallic"),
				...optionalNumber("Roughness", "roughness"),
			],
		},
		{
			kind: "section",
			title: "Micro Surface",
			// Micro surface belongs to the specular workflow, so any sign of the metallic one
			// hides the section: a metallic value, a roughness value or a metallic texture. A
			// roughness of 0 counts as a value, hence the comparison with null.
			when: (material) => material.metallic === null && material.roughness === null && hasNoMetallicTexture(material),
			rows: [
				{ kind: "number", label: "Microsurface", property: "microSurface", min: 0, max: 1 },
				{
					kind: "switch",
					label: "Use Auto Micro Surface From Reflectivity Map",
					property: "useAutoMicroSurfaceFromReflectivityMap",
					// Without a reflectivity texture there is no map to derive the micro surface
					// from.
					when: ({ reflectivityTexture }) => reflectivityTexture !== null,
				},
				{
					kind: "switch",
					label: "Use Micro Surface From Reflectivity Map Alpha",
					property: "useMicroSurfaceFromReflectivityMapAlpha",
					// Reads the alpha channel of the same map, so it depends on the texture too.
					when: ({ reflectivityTexture }) => reflectivityTexture !== null,
				},
			],
		},
		detailMapSection,
		{ kind: "section", title: "Sub Surface", rows: subSurfaceRows },
		{ kind: "section", title: "Iridescence", rows: [on((material) => material.iridescence, iridescenceRows)] },
		{ kind: "section", title: "Sheen", rows: [on((material) => material.sheen, sheenRows)] },
		{
			kind: "section",
			title: "Intensity Properties",
			rows: intensityRows,
		},
		{ kind: "section", title: "Image processing", rows: [on((material) => material.imageProcessingConfiguration, imageProcessingRows)] },
		{
			kind: "section",
			title: "Misc",
			rows: [
				{ kind: "switch", label: "Unlit", property: "unlit" },
				{ kind: "switch", label: "Disable Lighting", property: "disableLighting" },
				{ kind: "switch", label: "Enable Specular Anti Aliasing", property: "enableSpecularAntiAliasing" },
				{ kind: "switch", label: "Force Irradiance In Fragment", property: "forceIrradianceInFragment" },
				{ kind: "switch", label: "Use Radiance Occlusion", property: "useRadianceOcclusion" },
				{ kind: "switch", label: "Use Horizon Occlusion", property: "useHorizonOcclusion" },
				{ kind: "switch", label: "Use Physical Light Falloff", property: "usePhysicalLightFalloff" },
				{ kind: "switch", label: "Use Spherical Harmonics", property: "brdf.useSphericalHarmonics" },
				{ kind: "switch", label: "Use Radiance Over Alpha", property: "useRadianceOverAlpha" },
				{ kind: "switch", label: "Use Specular Over Alpha", property: "useSpecularOverAlpha" },
				{ kind: "switch", label: "Separate Culling Pass", property: "separateCullingPass" },
				{ kind: "switch", label: "Force Alpha Test", property: "forceAlphaTest" },
				...depthRows,
				{ kind: "switch", label: "Use Logarithmic Depth", property: "useLogarithmicDepth" },
			],
		},
	],
};
