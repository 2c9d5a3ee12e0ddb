/*
 * Translates a physically based material into the switches, rows and textures of a surface reader.
 * `readPbr` first settles whether the metallic or the specular workflow applies, because
 * roughness, the specular colour and two of the textures depend on it. It leaves the coatings to
 * `readLayers`, and refraction and translucency to `readInside`, which write to the same reader.
 * The environment is the material's own reflection texture or, without one, that of `reader.look`.
 */
import type { PBRMaterial } from "../../materials/index.ts";
import { greenSign, readDetail, readNormalMap, readProcessing } from "./readCommon.ts";
import type { SurfaceReader } from "./surfaceReader.ts";

/** Plain switches of the material that the shader knows under another name. */
const switches = [
	["physicalFalloff", "usePhysicalLightFalloff"],
	["metallicFromBlue", "useMetallnessFromMetallicTextureBlue"],
	["roughnessFromGreen", "useRoughnessFromMetallicTextureGreen"],
	["roughnessFromAlpha", "useRoughnessFromMetallicTextureAlpha"],
	["ambientFromRed", "useAmbientOcclusionFromMetallicTextureRed"],
	["onlyMetallicReflectance", "useOnlyMetallicFromMetallicReflectanceTexture"],
	["smoothnessFromAlpha", "useMicroSurfaceFromReflectivityMapAlpha"],
	["smoothnessFromColor", "useAutoMicroSurfaceFromReflectivityMap"],
	["lightmapAsShadow", "useLightmapAsShadowmap"],
	["ambientInGray", "useAmbientInGrayScale"],
	["specularOverAlpha", "useSpecularOverAlpha"],
	["radianceOverAlpha", "useRadianceOverAlpha"],
	["horizonOcclusion", "useHorizonOcclusion"],
	["radianceOcclusion", "useRadianceOcclusion"],
	["specularAntiAliasing", "enableSpecularAntiAliasing"],
	["forwardNormal", "forceNormalForward"],
] as const;

/** The colours of a physical material are linear. */
export function readPbr(material: PBRMaterial, reader: SurfaceReader): void {
	const { variant, look } = reader;
	const { metallicTexture } = material;
	// One of the three is enough for the metallic workflow, and only null counts as absent: a
	// `metallic` of 0 still selects it. With all three null, `reflectivityColor` and
	// `microSurface` apply instead.
	const hasMetal = material.metallic !== null || material.roughness !== null || metallicTexture !== null;
	for (const [flag, property] of switches) {
		variant.set(flag, material[property]);
	}
	variant.set("physical", true);
	variant.set("lit", !material.unlit);
	variant.set("specularWorkflow", !hasMetal);

	reader.writeColor("color", material.albedoColor, material.baseWeight, material.alpha, false);
	reader.writeGlow(material.emissiveColor, material.emissiveIntensity, material.alphaCutOff, false);
	reader.writeColor("ambient", material.ambientColor, 1, material.ambientTextureStrength, false);
	// Smoothness is the reverse of roughness: a `microSurface` of 0.9 gives 0.1. In the metallic
	// workflow, a missing roughness counts as 1.
	const roughness = hasMetal ? (material.roughness ?? 1) : 1 - material.microSurface;
	// A texture counts in full where no number was given to weaken it.
	const metallic = material.metallic ?? (metallicTexture ? 1 : 0);
	// For a material that has just a roughness of 0.5, the first two numbers are 0 and 0.5.
	reader.write("surface", metallic, roughness, material.metallicF0Factor, 1);
	const specular = hasMetal ? material.metallicReflectanceColor : material.reflectivityColor;
	reader.writeColor("specular", specular, 1, material.specularIntensity, false);
	// `disableLighting` only takes the direct light down to 0; the `lit` switch depends on `unlit`
	// and stays as it is.
	const lightStrength = material.disableLighting ? 0 : material.directIntensity;
	reader.write("lighting", lightStrength, material.ambientTextureImpactOnAnalyticalLights, material.subSurface.tintColorAtDistance, 0);

	reader.texture("base", material.albedoTexture, true);
	reader.texture("metallic", metallicTexture);
	// At most one of these two gets a picture, as the workflows exclude each other.
	reader.texture("reflectance", hasMetal ? material.metallicReflectanceTexture : null, true);
	reader.texture("reflectivity", hasMetal ? null : material.reflectivityTexture, true);
	reader.texture("smoothness", material.microSurfaceTexture);
	reader.texture("ambient", material.ambientTexture);
	reader.texture("emissive", material.emissiveTexture, true);
	reader.texture("lightmap", material.lightmapTexture);
	reader.texture("opacity", material.opacityTexture);
	variant.set("opacityFromColor", material.opacityTexture?.getAlphaFromRGB === true);
	if (material.disableBumpMap) {
		reader.texture("bump", null);
	} else {
		readNormalMap(material, reader);
		variant.set("objectSpaceBump", material.useObjectSpaceNormalMap);
	}
	readDetail(material.detailMap, reader);
	readLayers(material, reader);
	readInside(material, reader);
	readProcessing(material.imageProcessingConfiguration, reader);

	const environment = material.reflectionTexture ?? look.environment;
	// The look's strength applies only to the look's environment: an intensity of 0.5 with a
	// strength of 0.8 gives 0.4, but with the material's own texture it stays 0.5.
	const strength = material.environmentIntensity * (material.reflectionTexture ? 1 : look.environmentStrength);
	reader.reflection(environment, material.reflectionColor, strength, false, material.reflectionTexture !== null);

	const { debugPlugin, transparencyMode } = material;
	if (debugPlugin) {
		reader.writeColor("edges", debugPlugin.wireframeTrianglesColor, 1, debugPlugin.wireframeThickness, false);
	}
	// Mode 1 and `forceAlphaTest` set both switches. Mode 3 sets `alphaTest` alone, so `baseAlpha`
	// then depends on `useAlphaFromAlbedoTexture`.
	variant.set("baseAlpha", material.useAlphaFromAlbedoTexture || transparencyMode === 1 || material.forceAlphaTest);
	variant.set("alphaTest", material.forceAlphaTest || transparencyMode === 1 || transparencyMode === 3);
}

/**
 * Each layer follows one pattern: its switch, its textures, which are null while it is off, and
 * its numbers, which are written even then. The numbers alone therefore don't tell whether a layer
 * is on.
 */
function readLayers(material: PBRMaterial, reader: SurfaceReader): void {
	const { variant } = reader;
	const { sheen, iridescence, clearCoat, anisotropy } = material;
	variant.set("sheen", sheen.isEnabled);
	reader.texture("sheen", sheen.isEnabled ? sheen.texture : null, true);
	reader.texture("sheenRoughness", sheen.isEnabled ? sheen.textureRoughness : null);
	variant.set("sheenRoughnessFromMain", sheen.useRoughnessFromMainTexture);
	// A missing roughness is written as 0 below, just like a real 0; this switch tells the two
	// apart.
	variant.set("sheenOwnRoughness", sheen.roughness !== null);
	reader.writeColor("sheen", sheen.color, sheen.intensity, sheen.roughness ?? 0, false);

	variant.set("iridescence", iridescence.isEnabled);
	reader.texture("iridescence", iridescence.isEnabled ? iridescence.texture : null);
	reader.texture("iridescenceThickness", iridescence.isEnabled ? iridescence.thicknessTexture : null);
	reader.write(
		"iridescence",
		iridescence.intensity,
		iridescence.indexOfRefraction,
		iridescence.minimumThickness,
		iridescence.maximumThickness,
	);

	variant.set("coat", clearCoat.isEnabled);
	reader.texture("coat", clearCoat.isEnabled ? clearCoat.texture : null);
	reader.texture("coatRoughness", clearCoat.isEnabled ? clearCoat.textureRoughness : null);
	reader.texture("coatBump", clearCoat.isEnabled ? clearCoat.bumpTexture : null);
	// Without a bump texture on the coat, its level counts as 1.
	reader.write("coat", clearCoat.intensity, clearCoat.roughness, clearCoat.bumpTexture?.level ?? 1, greenSign(clearCoat.bumpTexture));

	variant.set("anisotropy", anisotropy.isEnabled);
	reader.texture("anisotropy", anisotropy.isEnabled ? anisotropy.texture : null);
	const { angle, intensity, texture } = anisotropy;
	// The angle is stored as a direction: 0 gives (1, 0), and a quarter turn gives about (0, 1).
	reader.write("anisotropy", Math.cos(angle), Math.sin(angle), intensity, greenSign(texture));
}

function readInside(material: PBRMaterial, reader: SurfaceReader): void {
	const { variant } = reader;
	const { subSurface } = material;
	// Refraction and translucency share the thickness texture, so either one is enough to need it;
	// the refraction texture belongs to refraction alone.
	const isUsed = subSurface.isRefractionEnabled || subSurface.isTranslucencyEnabled;
	variant.set("refraction", subSurface.isRefractionEnabled);
	variant.set("translucency", subSurface.isTranslucencyEnabled);
	variant.set("maskFromThickness", subSurface.useMaskFromThicknessTexture);
	reader.texture("thickness", isUsed ? subSurface.thicknessTexture : null);
	reader.texture("refraction", subSurface.isRefractionEnabled ? subSurface.refractionIntensityTexture : null);
	reader.writeColor("tint", subSurface.tintColor, 1, subSurface.refractionIntensity, false);
	reader.write(
		"inside",
		subSurface.translucencyIntensity,
		subSurface.indexOfRefraction,
		subSurface.minimumThickness,
		subSurface.maximumThickness,
	);
}
