/*
 * Describes the inspector of a TriPlanarMaterial: the shared section, then tile size and colour,
 * the textures and the lighting switch.
 */
import type { TriPlanarMaterial } from "korvale-materials";
import { ofClass } from "../../../../../tools/guards/class-name.ts";
import type { ObjectInspector } from "../../object-inspector.ts";
import { materialSection } from "../common-rows.ts";

/**
 * Diffuse and normal textures come in threes, one for each of X, Y and Z. Each is a separate
 * property, so setting one axis leaves the other two as they are. Tile size moves in steps of 1
 * but has no lower or upper limit.
 */
export const inspector: ObjectInspector<TriPlanarMaterial> = {
	accepts: ofClass<TriPlanarMaterial>("TriPlanarMaterial"),
	rows: [
		materialSection(),
		{
			kind: "section",
			title: "Tri-Planar",
			rows: [
				{ kind: "number", label: "Tile Size", property: "tileSize", step: 1 },
				{ kind: "color", label: "Diffuse", property: "diffuseColor" },
			],
		},
		{
			kind: "section",
			title: "Diffuse Textures",
			rows: [
				{ kind: "texture", label: "Diffuse Texture X", property: "diffuseTextureX", hideLevel: true },
				{ kind: "texture", label: "Diffuse Texture Y", property: "diffuseTextureY", hideLevel: true },
				{ kind: "texture", label: "Diffuse Texture Z", property: "diffuseTextureZ", hideLevel: true },
			],
		},
		{
			kind: "section",
			title: "Normal Textures",
			rows: [
				{ kind: "texture", label: "Normal Texture X", property: "normalTextureX", hideLevel: true },
				{ kind: "texture", label: "Normal Texture Y", property: "normalTextureY", hideLevel: true },
				{ kind: "texture", label: "Normal Texture Z", property: "normalTextureZ", hideLevel: true },
			],
		},
		{ kind: "section", title: "Misc", rows: [{ kind: "switch", label: "Disable Lighting", property: "disableLighting" }] },
	],
};
