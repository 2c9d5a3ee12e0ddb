import type { PBRMaterial } from "korvale";
import { isPBRMaterial } from "../../../../tools/guards/material.ts";
import type { ObjectInspector } from "../object-inspector.ts";

export const inspector: ObjectInspector<PBRMaterial> = {
	accepts: isPBRMaterial,
	rows: [
		{
			kind: "section",
			title: "Material Textures",
			rows: [
				{ kind: "texture", label: "Albedo Texture", property: "albedoTexture" },
				{ kind: "texture", label: "Reflection Texture", property: "reflectionTexture", acceptCubeTexture: true },
			],
		},
	],
};
