/*
 * Describes a lit surface through texture slots, colours, strengths and switches, each with a
 * default that applies until something assigns another value. A static table pairs property names
 * with the kind of value they hold. Importing the module has side effects: it registers the class
 * under a string name and assigns the factory for default materials to the shared scene services,
 * through which callers can reach it without importing this class.
 */
import { Color3 } from "../maths/color.ts";
import { RegisterClass } from "../misc/registries.ts";
import { sceneServices } from "../scene/services.ts";
import type { BaseTexture } from "../textures/index.ts";
import { DetailMapConfiguration } from "./detailMapConfiguration.ts";
import { ImageProcessingConfiguration } from "./imageProcessingConfiguration.ts";
import { Material } from "./material.ts";

export class StandardMaterial extends Material {
	/**
	 * The kind has to match the field of the same name: "texture" for the nullable slots, "color3"
	 * for `Color3` objects, "value" for plain numbers and booleans. Renaming a field means
	 * renaming its key here too.
	 */
	static override serializedFields = {
		diffuseTexture: "texture",
		bumpTexture: "texture",
		specularTexture: "texture",
		ambientTexture: "texture",
		opacityTexture: "texture",
		emissiveTexture: "texture",
		reflectionTexture: "texture",
		lightmapTexture: "texture",
		useAlphaFromDiffuseTexture: "value",
		invertNormalMapX: "value",
		invertNormalMapY: "value",
		useParallax: "value",
		useParallaxOcclusion: "value",
		parallaxScaleBias: "value",
		useAmbientInGrayScale: "value",
		ambientTextureStrength: "value",
		useLightmapAsShadowmap: "value",
		diffuseColor: "color3",
		specularColor: "color3",
		ambientColor: "color3",
		emissiveColor: "color3",
		specularPower: "value",
		directIntensity: "value",
		environmentIntensity: "value",
		emissiveIntensity: "value",
		specularIntensity: "value",
		disableLighting: "value",
		useSpecularOverAlpha: "value",
		alphaCutOff: "value",
		maxSimultaneousLights: "value",
	} as const;

	diffuseTexture: BaseTexture | null = null;
	bumpTexture: BaseTexture | null = null;
	specularTexture: BaseTexture | null = null;
	ambientTexture: BaseTexture | null = null;
	opacityTexture: BaseTexture | null = null;
	emissiveTexture: BaseTexture | null = null;
	reflectionTexture: BaseTexture | null = null;
	lightmapTexture: BaseTexture | null = null;

	useAlphaFromDiffuseTexture = false;
	invertNormalMapX = false;
	invertNormalMapY = false;
	useParallax = false;
	useParallaxOcclusion = false;
	parallaxScaleBias = 0.05;
	useAmbientInGrayScale = false;
	ambientTextureStrength = 1;
	useLightmapAsShadowmap = false;

	/**
	 * Field initialisers run for each instance, so materials don't share colour objects and one
	 * can be changed in place without affecting another.
	 */
	diffuseColor = new Color3(1, 1, 1);
	specularColor = new Color3(1, 1, 1);
	ambientColor = new Color3(0, 0, 0);
	emissiveColor = new Color3(0, 0, 0);
	specularPower = 64;

	directIntensity = 1;
	environmentIntensity = 1;
	emissiveIntensity = 1;
	specularIntensity = 1;

	disableLighting = false;
	/** Highlights stay visible on transparent surfaces. */
	useSpecularOverAlpha = false;
	alphaCutOff = 0.4;
	maxSimultaneousLights = 4;

	detailMap = new DetailMapConfiguration();
	imageProcessingConfiguration = new ImageProcessingConfiguration();

	override getClassName(): string {
		return "StandardMaterial";
	}

	protected override _alphaTexture(): BaseTexture | null {
		// An opacity texture wins even if `useAlphaFromDiffuseTexture` is set. Without one, the
		// flag decides, and the result is still null if there is no diffuse texture.
		return this.opacityTexture ?? (this.useAlphaFromDiffuseTexture ? this.diffuseTexture : null);
	}
}

RegisterClass("KORVALE.StandardMaterial", StandardMaterial);

sceneServices.createDefaultMaterial = (scene) => {
	const material = new StandardMaterial("default material", scene);
	material.maxSimultaneousLights = 8; // nobody can raise it
	// Recognized by its identity, because it isn't a material of the user.
	scene.removeMaterial(material);
	return material;
};
