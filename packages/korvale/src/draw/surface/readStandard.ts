/*
 * Translates a standard material into the switches, rows and textures of a surface reader, with
 * its colours marked as sRGB. Much is copied one to one, but the glow and the alpha switches are
 * worked out from several properties. The emissive texture has to be handed over before the glow
 * is written, since the reader's answer helps to decide the colour.
 */
import type { StandardMaterial } from "../../materials/index.ts";
import { Color3 } from "../../maths/color.ts";
import { readDetail, readNormalMap, readProcessing } from "./readCommon.ts";
import type { SurfaceReader } from "./surfaceReader.ts";

const white = new Color3(1, 1, 1);

/** The colours of a standard material are sRGB. */
export function readStandard(material: StandardMaterial, reader: SurfaceReader): void {
	const { variant } = reader;
	variant.set("lit", !material.disableLighting);
	variant.set("specularOverAlpha", material.useSpecularOverAlpha);
	variant.set("lightmapAsShadow", material.useLightmapAsShadowmap);
	variant.set("ambientInGray", material.useAmbientInGrayScale);

	reader.writeColor("color", material.diffuseColor, 1, material.alpha, true);
	reader.writeColor("ambient", material.ambientColor, 1, material.ambientTextureStrength, true);
	reader.writeColor("specular", material.specularColor, material.specularIntensity, 1, true);
	// There is no metal or roughness here, so the first two numbers are 0, and the specular power
	// goes last, where `readPbr` writes 1.
	reader.write("surface", 0, 0, 1, material.specularPower);
	reader.write("lighting", material.directIntensity, 1, 1, 0);

	const { diffuseTexture } = material;
	reader.texture("base", diffuseTexture, true);
	reader.texture("reflectivity", material.specularTexture, true);
	reader.texture("ambient", material.ambientTexture);
	reader.texture("lightmap", material.lightmapTexture);
	// An emissive texture glows by itself; the colour only tints it. Written once: two values would count as a change each time.
	const glowsByItself = reader.texture("emissive", material.emissiveTexture, true) && isBlack(material.emissiveColor);
	reader.writeGlow(glowsByItself ? white : material.emissiveColor, material.emissiveIntensity, material.alphaCutOff, true);
	reader.texture("opacity", material.opacityTexture);
	variant.set("opacityFromColor", material.opacityTexture?.getAlphaFromRGB === true);
	readNormalMap(material, reader);
	readDetail(material.detailMap, reader);
	readProcessing(material.imageProcessingConfiguration, reader);
	// Unlike in `readPbr`, the look's environment doesn't step in for a missing reflection
	// texture.
	reader.reflection(material.reflectionTexture, white, material.environmentIntensity, true);

	// With no mode set, a diffuse texture that has alpha turns on both switches below. If
	// `useAlphaFromDiffuseTexture` is set as well, only `baseAlpha` is on.
	const isCutOut = diffuseTexture?.hasAlpha === true && !material.useAlphaFromDiffuseTexture && material.transparencyMode === null;
	variant.set("baseAlpha", material.useAlphaFromDiffuseTexture || isCutOut || material.transparencyMode === 1);
	variant.set("alphaTest", isCutOut || material.transparencyMode === 1 || material.transparencyMode === 3);
}

function isBlack({ r, g, b }: Color3): boolean {
	return r === 0 && g === 0 && b === 0;
}
