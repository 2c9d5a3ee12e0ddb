/*
 * Describes the inspector of a WaterMaterial. The normal texture governs the table: the sections
 * for colours and reflection appear only once it is set, whereas the wave options and the depth
 * rows are there from the start. The mirrored meshes are edited by a component of their own, since
 * they form a list and not a single property.
 */
import type { WaterMaterial } from "korvale-materials";
import { ofClass } from "../../../../../tools/guards/class-name.ts";
import type { ObjectInspector } from "../../object-inspector.ts";
import { depthRows, materialSection } from "../common-rows.ts";
import { MirroredMeshes } from "./mirrored-meshes.tsx";

/**
 * Bump Height is nested in the row of the normal texture, because it belongs to that texture's
 * settings.
 */
export const inspector: ObjectInspector<WaterMaterial> = {
	accepts: ofClass<WaterMaterial>("WaterMaterial"),
	rows: [
		materialSection(),
		{
			kind: "section",
			title: "Water",
			rows: [
				{
					kind: "texture",
					label: "Normal Texture",
					property: "bumpTexture",
					hideLevel: true,
					rows: [{ kind: "number", label: "Bump Height", property: "bumpHeight" }],
				},
			],
		},
		{
			kind: "section",
			title: "Colors",
			// Looks at the same property as the row above, so choosing a normal texture brings
			// this section up, and removing it hides the section without changing the colours.
			when: ({ bumpTexture }) => bumpTexture !== null,
			rows: [
				{ kind: "color", label: "Color 1", property: "waterColor" },
				{ kind: "color", label: "Color 2", property: "waterColor2" },
				{ kind: "number", label: "Color Blend Factor", property: "colorBlendFactor", min: 0, max: 1 },
				{ kind: "number", label: "Color Blend Factor 2", property: "colorBlendFactor2", min: 0, max: 1 },
				{ kind: "color", label: "Diffuse", property: "diffuseColor" },
				{ kind: "color", label: "Specular", property: "specularColor" },
			],
		},
		{
			kind: "section",
			title: "Reflection",
			// Hiding the section doesn't empty the render list; meshes chosen before stay in it.
			when: ({ bumpTexture }) => bumpTexture !== null,
			rows: [{ kind: "component", component: MirroredMeshes }],
		},
		{
			kind: "section",
			title: "Options",
			rows: [
				{ kind: "number", label: "Wave Length", property: "waveLength" },
				{ kind: "number", label: "Wind Force", property: "windForce" },
				{ kind: "vector", label: "Wind Direction", property: "windDirection", step: 0.1 },
				{ kind: "switch", label: "Bump Super Impose", property: "bumpSuperimpose" },
				{ kind: "switch", label: "Fresnel Separate", property: "fresnelSeparate" },
				{ kind: "switch", label: "Bump Affects Reflection", property: "bumpAffectsReflection" },
			],
		},
		{
			kind: "section",
			title: "Misc",
			rows: [
				{ kind: "switch", label: "Disable Lighting", property: "disableLighting" },
				{ kind: "switch", label: "Separate Culling Pass", property: "separateCullingPass" },
				...depthRows,
			],
		},
	],
};
