/*
 * Holds the settings of a physically based surface and says how they are saved; no light is
 * computed here. The keys of `serializedFields` are names of fields below, so a plain field that
 * should be saved has to be in both places. The parts, such as sheen and clear coat, are objects
 * with tables of their own and aren't listed, and neither is the debug plug-in. The one decision
 * made here is which texture supplies the alpha.
 */
import { Color3 } from "../maths/color.ts";
import { RegisterClass } from "../misc/registries.ts";
import type { BaseTexture } from "../textures/index.ts";
import { DetailMapConfiguration } from "./detailMapConfiguration.ts";
import { ImageProcessingConfiguration } from "./imageProcessingConfiguration.ts";
import { Material } from "./material.ts";
import type { MeshDebugPlugin } from "./meshDebugPlugin.ts";
import {
	AnisotropyConfiguration,
	BrdfConfiguration,
	ClearCoatConfiguration,
	IridescenceConfiguration,
	SheenConfiguration,
	SubSurfaceConfiguration,
} from "./pbrParts.ts";

/** Physically based material. If `metallic` and `roughness` are null, it uses the reflectivity texture and colour instead. */
export class PBRMaterial extends Material {
	static readonly PBRMATERIAL_OPAQUE = 0;
	static readonly PBRMATERIAL_ALPHATEST = 1;
	static readonly PBRMATERIAL_ALPHABLEND = 2;
	/**
	 * The sum of testing (1) and blending (2).
	 */
	static readonly PBRMATERIAL_ALPHATESTANDBLEND = 3;

	/**
	 * The word after each name says how the field is stored: as a texture, as a colour, or as the
	 * plain value. A misspelt key would leave its field out of the record, so rename both
	 * together.
	 */
	static override serializedFields = {
		albedoTexture: "texture",
		bumpTexture: "texture",
		reflectivityTexture: "texture",
		microSurfaceTexture: "texture",
		ambientTexture: "texture",
		opacityTexture: "texture",
		reflectionTexture: "texture",
		metallicTexture: "texture",
		metallicReflectanceTexture: "texture",
		emissiveTexture: "texture",
		lightmapTexture: "texture",
		useAlphaFromAlbedoTexture: "value",
		alphaCutOff: "value",
		forceAlphaTest: "value",
		invertNormalMapX: "value",
		invertNormalMapY: "value",
		useObjectSpaceNormalMap: "value",
		disableBumpMap: "value",
		forceNormalForward: "value",
		useParallax: "value",
		useParallaxOcclusion: "value",
		parallaxScaleBias: "value",
		useAmbientInGrayScale: "value",
		ambientTextureStrength: "value",
		ambientTextureImpactOnAnalyticalLights: "value",
		useLightmapAsShadowmap: "value",
		useRoughnessFromMetallicTextureAlpha: "value",
		useRoughnessFromMetallicTextureGreen: "value",
		useMetallnessFromMetallicTextureBlue: "value",
		useAmbientOcclusionFromMetallicTextureRed: "value",
		useOnlyMetallicFromMetallicReflectanceTexture: "value",
		albedoColor: "color3",
		reflectivityColor: "color3",
		reflectionColor: "color3",
		ambientColor: "color3",
		emissiveColor: "color3",
		metallicReflectanceColor: "color3",
		metallic: "value",
		roughness: "value",
		microSurface: "value",
		useAutoMicroSurfaceFromReflectivityMap: "value",
		useMicroSurfaceFromReflectivityMapAlpha: "value",
		metallicF0Factor: "value",
		baseWeight: "value",
		directIntensity: "value",
		environmentIntensity: "value",
		emissiveIntensity: "value",
		specularIntensity: "value",
		unlit: "value",
		disableLighting: "value",
		enableSpecularAntiAliasing: "value",
		forceIrradianceInFragment: "value",
		useRadianceOcclusion: "value",
		useHorizonOcclusion: "value",
		usePhysicalLightFalloff: "value",
		useRadianceOverAlpha: "value",
		useSpecularOverAlpha: "value",
		maxSimultaneousLights: "value",
	} as const;

	albedoTexture: BaseTexture | null = null;
	/** Its alpha channel is the height for parallax mapping. */
	bumpTexture: BaseTexture | null = null;
	reflectivityTexture: BaseTexture | null = null;
	microSurfaceTexture: BaseTexture | null = null;
	ambientTexture: BaseTexture | null = null;
	opacityTexture: BaseTexture | null = null;
	reflectionTexture: BaseTexture | null = null;
	metallicTexture: BaseTexture | null = null;
	metallicReflectanceTexture: BaseTexture | null = null;
	emissiveTexture: BaseTexture | null = null;
	lightmapTexture: BaseTexture | null = null;

	/**
	 * Matters only while `opacityTexture` is null; see `_alphaTexture`.
	 */
	useAlphaFromAlbedoTexture = false;
	/** With alpha testing, pixels below this value are not drawn. */
	alphaCutOff = 0.4;
	forceAlphaTest = false;

	invertNormalMapX = false;
	invertNormalMapY = false;
	useObjectSpaceNormalMap = false;
	disableBumpMap = false;
	forceNormalForward = false;
	useParallax = false;
	useParallaxOcclusion = false;
	parallaxScaleBias = 0.05;

	useAmbientInGrayScale = false;
	ambientTextureStrength = 1;
	/** How much the ambient texture also darkens direct light. It always darkens the light of the environment map. */
	ambientTextureImpactOnAnalyticalLights = 0;
	useLightmapAsShadowmap = false;

	/**
	 * On by default, unlike the two flags below. A texture packed as in glTF, with roughness in
	 * green and metalness in blue, calls for those two instead.
	 */
	useRoughnessFromMetallicTextureAlpha = true;
	useRoughnessFromMetallicTextureGreen = false;
	useMetallnessFromMetallicTextureBlue = false;
	useAmbientOcclusionFromMetallicTextureRed = false;
	useOnlyMetallicFromMetallicReflectanceTexture = false;

	/**
	 * Initialisers run for each instance, so every material has colour objects of its own, and
	 * changing one in place doesn't touch another material.
	 */
	albedoColor = new Color3(1, 1, 1);
	reflectivityColor = new Color3(1, 1, 1);
	reflectionColor = new Color3(1, 1, 1);
	/**
	 * Ambient and emissive start black, while the other colours start white.
	 */
	ambientColor = new Color3(0, 0, 0);
	emissiveColor = new Color3(0, 0, 0);
	metallicReflectanceColor = new Color3(1, 1, 1);

	/**
	 * Null means unset and isn't the same as 0: a metallic of 0 is a real value, that of a
	 * non-metal. Compare with null here; a test for truthiness would mix up the two.
	 */
	metallic: number | null = null;
	roughness: number | null = null;
	/** Smoothness, as an alternative to `roughness`. */
	microSurface = 1;
	useAutoMicroSurfaceFromReflectivityMap = false;
	useMicroSurfaceFromReflectivityMapAlpha = false;
	/** Strength of reflections on non-metals. */
	metallicF0Factor = 1;
	baseWeight = 1;

	directIntensity = 1;
	environmentIntensity = 1;
	emissiveIntensity = 1;
	specularIntensity = 1;

	unlit = false;
	disableLighting = false;
	enableSpecularAntiAliasing = false;
	/** Saved with the material, but has no effect: diffuse light of the environment is always computed for each pixel. */
	forceIrradianceInFragment = false;
	useRadianceOcclusion = true;
	useHorizonOcclusion = true;
	usePhysicalLightFalloff = true;
	useRadianceOverAlpha = true;
	useSpecularOverAlpha = true;
	maxSimultaneousLights = 4;

	/**
	 * Created with the material, so code can read the parts without a null check. Refraction,
	 * translucency, iridescence, sheen, clear coat and anisotropy are off in a new part; setting
	 * their values has to go with switching them on.
	 */
	brdf = new BrdfConfiguration();
	subSurface = new SubSurfaceConfiguration();
	iridescence = new IridescenceConfiguration();
	sheen = new SheenConfiguration();
	clearCoat = new ClearCoatConfiguration();
	anisotropy = new AnisotropyConfiguration();
	detailMap = new DetailMapConfiguration();
	imageProcessingConfiguration = new ImageProcessingConfiguration();

	/** Set by the plug-in itself; not saved. */
	debugPlugin: MeshDebugPlugin | null = null;

	/**
	 * Without the "KORVALE." prefix under which the class is registered below.
	 */
	override getClassName(): string {
		return "PBRMaterial";
	}

	/** Alias of `useAlphaFromAlbedoTexture`. */
	get useAlphaFromDiffuseTexture(): boolean {
		// Keeps no state of its own and isn't in `serializedFields`, so the setting is saved once,
		// under the albedo name.
		return this.useAlphaFromAlbedoTexture;
	}

	set useAlphaFromDiffuseTexture(value: boolean) {
		this.useAlphaFromAlbedoTexture = value;
	}

	protected override _alphaTexture(): BaseTexture | null {
		// An opacity texture wins even if the albedo flag is set. With neither, or with the flag
		// but no albedo texture, the result is null.
		return this.opacityTexture ?? (this.useAlphaFromAlbedoTexture ? this.albedoTexture : null);
	}
}

RegisterClass("KORVALE.PBRMaterial", PBRMaterial);
