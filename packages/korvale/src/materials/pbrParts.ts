import { Color3 } from "../maths/color.ts";
import type { BaseTexture } from "../textures/index.ts";
import { MaterialPart } from "./materialPart.ts";

/** Refraction and translucency, for glass, wax and leaves. */
export class SubSurfaceConfiguration extends MaterialPart {
	static override serializedFields = {
		isRefractionEnabled: "value",
		isTranslucencyEnabled: "value",
		tintColor: "color3",
		thicknessTexture: "texture",
		useMaskFromThicknessTexture: "value",
		minimumThickness: "value",
		maximumThickness: "value",
		refractionIntensity: "value",
		refractionIntensityTexture: "texture",
		indexOfRefraction: "value",
		translucencyIntensity: "value",
		tintColorAtDistance: "value",
	} as const;

	isRefractionEnabled = false;
	isTranslucencyEnabled = false;
	tintColor = new Color3(1, 1, 1);
	thicknessTexture: BaseTexture | null = null;
	useMaskFromThicknessTexture = false;
	minimumThickness = 0;
	maximumThickness = 1;
	refractionIntensity = 1;
	refractionIntensityTexture: BaseTexture | null = null;
	indexOfRefraction = 1.5;
	translucencyIntensity = 1;
	/** The distance in the material after which light has the colour of the tint. */
	tintColorAtDistance = 1;
}

/** Thin-film interference, whose colour depends on the angle, as on soap or oil. Thickness in nanometres. */
export class IridescenceConfiguration extends MaterialPart {
	static override serializedFields = {
		isEnabled: "value",
		intensity: "value",
		indexOfRefraction: "value",
		minimumThickness: "value",
		maximumThickness: "value",
		texture: "texture",
		thicknessTexture: "texture",
	} as const;

	isEnabled = false;
	intensity = 1;
	indexOfRefraction = 1.3;
	minimumThickness = 100;
	maximumThickness = 400;
	texture: BaseTexture | null = null;
	thicknessTexture: BaseTexture | null = null;
}

/** Sheen: soft highlights, as on cloth. */
export class SheenConfiguration extends MaterialPart {
	static override serializedFields = {
		isEnabled: "value",
		intensity: "value",
		color: "color3",
		texture: "texture",
		useRoughnessFromMainTexture: "value",
		textureRoughness: "texture",
		roughness: "value",
	} as const;

	isEnabled = false;
	intensity = 1;
	color = new Color3(1, 1, 1);
	texture: BaseTexture | null = null;
	useRoughnessFromMainTexture = true;
	textureRoughness: BaseTexture | null = null;
	/** Null: that of the surface. */
	roughness: number | null = null;
}

/** Clearcoat: a layer of clear varnish. */
export class ClearCoatConfiguration extends MaterialPart {
	static override serializedFields = {
		isEnabled: "value",
		intensity: "value",
		roughness: "value",
		texture: "texture",
		textureRoughness: "texture",
		bumpTexture: "texture",
	} as const;

	isEnabled = false;
	intensity = 1;
	roughness = 0;
	texture: BaseTexture | null = null;
	textureRoughness: BaseTexture | null = null;
	bumpTexture: BaseTexture | null = null;
}

/** Anisotropy: highlights stretched along the grain, as on brushed metal. */
export class AnisotropyConfiguration extends MaterialPart {
	static override serializedFields = { isEnabled: "value", intensity: "value", angle: "value", texture: "texture" } as const;

	isEnabled = false;
	intensity = 1;
	/** Of the grain, in radians. */
	angle = 0;
	/** Direction of the grain in red and green, strength in blue. */
	texture: BaseTexture | null = null;
}

export class BrdfConfiguration extends MaterialPart {
	static override serializedFields = { useSphericalHarmonics: "value" } as const;

	/** Saved with the material, but has no effect: the renderer decides how diffuse image-based light is computed. */
	useSphericalHarmonics = true;
}
