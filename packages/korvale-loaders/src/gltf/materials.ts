/*
 * Makes PBR materials from the file's records and keeps them by index, so that meshes share them.
 * A new material gets its basic values first, then the changes of each extension that its record
 * has, and last its culling and transparency. That end has to stay last, because an extension may
 * replace the alpha and the albedo texture it works on. Values pass through checks that take a
 * fallback and a description, and textures through one read function that the extension rows
 * share.
 */
import { Color3, type Material, PBRMaterial, type PlainRecord, type Scene, type Texture } from "korvale";
import { entry, number, numbers, own } from "./checks.ts";
import type { GltfJson, GltfMaterial, GltfTextureInfo } from "./gltfTypes.ts";
import type { TextureReader } from "./textures.ts";

/**
 * Takes the first three numbers; a fourth one, the alpha, has to be read separately.
 */
const color = (values: number[]) => Color3.FromArray(values);

/**
 * Gives null for a texture that the file doesn't have, so rows can assign the result directly. The
 * level is a strength, 1 when absent.
 */
type ReadTexture = (info: GltfTextureInfo | undefined, level?: number) => Texture | null;

/**
 * One row for each extension: what it changes on a material that has the basic values already. They apply in this order,
 * whatever order a file has: a volume gives a transmissive surface its thickness.
 */
const extensions: Record<string, (material: PBRMaterial, values: PlainRecord, read: ReadTexture) => void> = {
	KHR_materials_unlit(material) {
		material.unlit = true;
	},
	KHR_materials_emissive_strength(material, { emissiveStrength }) {
		material.emissiveIntensity = number(emissiveStrength, 1, "a material's emissive strength");
	},
	KHR_materials_ior(material, { ior }) {
		// An index of 2 gives (1/3)² / 0.04, about 2.8 times the usual reflection; 1.5 itself
		// gives 1.
		const index = number(ior, 1.5, "a material's index of refraction");
		material.subSurface.indexOfRefraction = index;
		// Of the light that meets a surface straight on, 4 % come back at the usual index of 1.5.
		material.metallicF0Factor = ((index - 1) / (index + 1)) ** 2 / 0.04;
	},
	KHR_materials_specular(material, { specularFactor, specularTexture, specularColorFactor, specularColorTexture }, read) {
		// Multiplies, because the row for the index of refraction may have set the factor before:
		// 2.8 with a specular factor of 0.5 leaves 1.4.
		material.metallicF0Factor *= number(specularFactor, 1, "a material's specular factor");
		material.metallicReflectanceColor = color(numbers(specularColorFactor, [1, 1, 1], "a material's specular colour"));
		// Both textures share one slot. The colour texture takes it when there is one, and the
		// flag below is set only when specularTexture stands alone.
		material.metallicReflectanceTexture = read(specularColorTexture ?? specularTexture);
		material.useOnlyMetallicFromMetallicReflectanceTexture = !specularColorTexture && Boolean(specularTexture);
	},
	KHR_materials_sheen({ sheen }, { sheenColorFactor, sheenColorTexture, sheenRoughnessFactor, sheenRoughnessTexture }, read) {
		sheen.isEnabled = true;
		sheen.color = color(numbers(sheenColorFactor, [0, 0, 0], "a material's sheen colour"));
		sheen.roughness = number(sheenRoughnessFactor, 0, "a material's sheen roughness");
		sheen.texture = read(sheenColorTexture);
		sheen.textureRoughness = read(sheenRoughnessTexture);
		// Roughness has its own texture and factor here, so it isn't taken from the colour
		// texture.
		sheen.useRoughnessFromMainTexture = false;
	},
	KHR_materials_clearcoat({ clearCoat }, values, read) {
		clearCoat.isEnabled = true;
		clearCoat.intensity = number(values.clearcoatFactor, 0, "a material's clear coat");
		clearCoat.roughness = number(values.clearcoatRoughnessFactor, 0, "a material's clear-coat roughness");
		clearCoat.texture = read(values.clearcoatTexture);
		clearCoat.textureRoughness = read(values.clearcoatRoughnessTexture);
		// The normal map's scale goes along as its level, as for the basic normal map.
		clearCoat.bumpTexture = read(values.clearcoatNormalTexture, values.clearcoatNormalTexture?.scale);
	},
	KHR_materials_transmission({ subSurface }, { transmissionFactor, transmissionTexture }, read) {
		subSurface.isRefractionEnabled = true;
		subSurface.refractionIntensity = number(transmissionFactor, 0, "a material's transmission");
		subSurface.refractionIntensityTexture = read(transmissionTexture);
		// Without a volume it is a thin wall, which refracts no light.
		subSurface.maximumThickness = 0;
	},
	KHR_materials_volume({ subSurface }, { thicknessFactor, thicknessTexture, attenuationColor, attenuationDistance }, read) {
		// Overwrites the 0 from the transmission row. If this row ran first, the thickness would
		// be lost.
		subSurface.maximumThickness = number(thicknessFactor, 0, "a material's thickness");
		subSurface.thicknessTexture = read(thicknessTexture);
		subSurface.tintColor = color(numbers(attenuationColor, [1, 1, 1], "a material's attenuation colour"));
		// Without a distance the light would have to travel practically without end to take on the
		// tint, so the material stays clear.
		subSurface.tintColorAtDistance = number(attenuationDistance, Number.MAX_VALUE, "a material's attenuation distance");
	},
	KHR_materials_iridescence({ iridescence }, values, read) {
		iridescence.isEnabled = true;
		iridescence.intensity = number(values.iridescenceFactor, 0, "a material's iridescence");
		iridescence.indexOfRefraction = number(values.iridescenceIor, 1.3, "a material's iridescence");
		// Thicknesses of the film in nanometres. The texture, if there is one, picks a value
		// between the two.
		iridescence.minimumThickness = number(values.iridescenceThicknessMinimum, 100, "a material's iridescence");
		iridescence.maximumThickness = number(values.iridescenceThicknessMaximum, 400, "a material's iridescence");
		iridescence.texture = read(values.iridescenceTexture);
		iridescence.thicknessTexture = read(values.iridescenceThicknessTexture);
	},
	KHR_materials_anisotropy({ anisotropy }, { anisotropyStrength, anisotropyRotation, anisotropyTexture }, read) {
		anisotropy.isEnabled = true;
		anisotropy.intensity = number(anisotropyStrength, 0, "a material's anisotropy");
		// Counted towards the image's top, which is where its coordinates begin.
		anisotropy.angle = -number(anisotropyRotation, 0, "a material's anisotropy");
		anisotropy.texture = read(anisotropyTexture);
	},
	KHR_materials_pbrSpecularGlossiness(material, values, read) {
		const diffuse = numbers(values.diffuseFactor, [1, 1, 1, 1], "a material's colour");
		// Takes back the metallic values that _make has set, since this extension describes the
		// surface by reflectivity and glossiness instead.
		material.metallic = material.roughness = material.metallicTexture = null;
		material.albedoColor = color(diffuse);
		// Replaces the alpha of the base colour. For an opaque material _make sets it back to 1
		// afterwards.
		material.alpha = diffuse[3]!;
		material.albedoTexture = read(values.diffuseTexture);
		material.reflectivityColor = color(numbers(values.specularFactor, [1, 1, 1], "a material's specular colour"));
		material.microSurface = number(values.glossinessFactor, 1, "a material's glossiness");
		material.reflectivityTexture = read(values.specularGlossinessTexture);
		// Glossiness lies in the alpha of the same texture as the reflectivity; without that
		// texture only the factor counts.
		material.useMicroSurfaceFromReflectivityMapAlpha = material.reflectivityTexture !== null;
	},
};

/**
 * The loader accepts these names as required extensions, so a new row above is enough for files
 * that demand it.
 */
export const knownMaterialExtensions = Object.keys(extensions);

/** Opaque materials have none: with one, "Alpha" and opacity textures would have no effect on them. */
const transparencyModes: Record<string, number> = {
	MASK: PBRMaterial.MATERIAL_ALPHATEST,
	BLEND: PBRMaterial.MATERIAL_ALPHABLEND,
};

export class MaterialReader {
	/**
	 * By index in the file, with -1 for the default material.
	 */
	private readonly _materials = new Map<number, Material>();

	constructor(
		private readonly _json: GltfJson,
		private readonly _textures: TextureReader,
		private readonly _scene: Scene,
	) {}

	/** Without an index: the format's default, which is a rough white. */
	read(index: number | undefined): Material {
		// Not a valid position in a list, so the default material can't take the place of one from
		// the file.
		const key = index ?? -1;
		const known = this._materials.get(key);
		if (known) {
			return known;
		}
		const record = index === undefined ? { name: "default" } : entry(this._json.materials, index, "material");
		const material = this._make(record, index);
		// Stored only when it is complete: if making it throws, the next call tries again.
		this._materials.set(key, material);
		return material;
	}

	/**
	 * The index serves only as a name for records without one. The default record has a name
	 * already.
	 */
	private _make(record: GltfMaterial, index = 0): PBRMaterial {
		this._textures.startMaterial();
		const read: ReadTexture = (info, level) => (info ? this._textures.read(info, number(level, 1, "a texture's strength")) : null);
		const material = new PBRMaterial(record.name || `material${index}`, this._scene);
		const values = record.pbrMetallicRoughness ?? {};
		const base = numbers(values.baseColorFactor, [1, 1, 1, 1], "a material's colour");
		material.albedoColor = color(base);
		material.alpha = base[3]!;
		material.albedoTexture = read(values.baseColorTexture);
		material.metallic = number(values.metallicFactor, 1, "a material's metallic factor");
		material.roughness = number(values.roughnessFactor, 1, "a material's roughness");
		material.metallicTexture = read(values.metallicRoughnessTexture);
		// The format packs both values into one texture, roughness in green and metalness in blue.
		// Alpha has no meaning there.
		material.useRoughnessFromMetallicTextureAlpha = false;
		material.useRoughnessFromMetallicTextureGreen = true;
		material.useMetallnessFromMetallicTextureBlue = true;

		material.bumpTexture = read(record.normalTexture, record.normalTexture?.scale);
		material.ambientTexture = read(record.occlusionTexture);
		// The strength stands in the texture's record but is a value of the material, so it isn't
		// passed to read as a level.
		material.ambientTextureStrength = number(record.occlusionTexture?.strength, 1, "a material's occlusion");
		// Occlusion is a single number in the red channel, not a colour.
		material.useAmbientInGrayScale = true;
		material.emissiveTexture = read(record.emissiveTexture);
		material.emissiveColor = color(numbers(record.emissiveFactor, [0, 0, 0], "a material's emissive colour"));

		// Goes through the table, not the record, which fixes the order. Extensions without a row
		// are passed over.
		for (const [name, apply] of Object.entries(extensions)) {
			const extension = own(record.extensions ?? {}, name);
			if (extension) {
				apply(material, extension, read);
			}
		}

		material.backFaceCulling = !record.doubleSided;
		// A missing or unknown mode gives null, which means opaque below.
		material.transparencyMode = own(transparencyModes, record.alphaMode) ?? null;
		// Matters only for "MASK": with 0.5, a point of alpha 0.4 is left out.
		material.alphaCutOff = number(record.alphaCutoff, 0.5, "a material's alpha cutoff");
		// In this format, transparent surfaces have no highlights.
		material.useSpecularOverAlpha = material.useRadianceOverAlpha = false;
		// Leaves, hair and glass: their back faces must not be drawn over the front ones.
		material.separateCullingPass = !material.backFaceCulling;
		// Opaque surfaces ignore alpha: a base colour with an alpha of 0.3 is still drawn in full.
		// This also undoes an alpha from the extension rows.
		if (material.transparencyMode === null) {
			material.alpha = 1;
		} else if (material.albedoTexture) {
			// The texture's alpha counts together with the factor. Without a texture, the factor
			// alone decides.
			material.useAlphaFromAlbedoTexture = true;
			material.albedoTexture.hasAlpha = true;
		}
		return material;
	}
}
