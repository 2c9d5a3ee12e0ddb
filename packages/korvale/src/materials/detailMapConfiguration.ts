import type { BaseTexture } from "../textures/index.ts";
import { MaterialPart } from "./materialPart.ts";

/** Fine detail that is visible from near: colour in red, normal in green and alpha, roughness in blue. */
export class DetailMapConfiguration extends MaterialPart {
	static override serializedFields = {
		isEnabled: "value",
		texture: "texture",
		diffuseBlendLevel: "value",
		bumpLevel: "value",
		roughnessBlendLevel: "value",
	} as const;

	isEnabled = false;
	texture: BaseTexture | null = null;
	diffuseBlendLevel = 1;
	bumpLevel = 1;
	roughnessBlendLevel = 1;
}
