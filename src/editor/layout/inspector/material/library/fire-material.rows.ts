/*
 * Describes the inspector of a FireMaterial: the shared section, then its speed and three
 * textures.
 */
import type { FireMaterial } from "korvale-materials";
import { ofClass } from "../../../../../tools/guards/class-name.ts";
import type { ObjectInspector } from "../../object-inspector.ts";
import { materialSection } from "../common-rows.ts";

/**
 * The shared section gets no extra rows, so alpha, alpha mode and transparency mode aren't offered
 * here. Speed has no limits.
 */
export const inspector: ObjectInspector<FireMaterial> = {
	accepts: ofClass<FireMaterial>("FireMaterial"),
	rows: [
		materialSection(),
		{
			kind: "section",
			title: "Fire",
			rows: [
				{ kind: "number", label: "Speed", property: "speed" },
				{ kind: "texture", label: "Diffuse Texture", property: "diffuseTexture", hideLevel: true },
				{ kind: "texture", label: "Distortion Texture", property: "distortionTexture", hideLevel: true },
				{ kind: "texture", label: "Opacity Texture", property: "opacityTexture", hideLevel: true },
			],
		},
	],
};
