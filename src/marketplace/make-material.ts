import { files, paths } from "desktop-shell/page";
import { Color3, NullEngine, PBRMaterial, Scene, Texture } from "korvale";
import { toMaterialText } from "../project/material-files.ts";
import { giveNewIds } from "../tools/new-ids.ts";
import type { WebThread } from "../tools/web/ask-web.ts";
import { fileNameOf } from "./answers.ts";
import type { MarketplaceAsset } from "./records.ts";
import { classifyTextures, isDirectXRelief } from "./texture-maps.ts";

interface MaterialFolder {
	/** The folder where the files are now. */
	folder: string;
	/** The folder where they will be, relative to the project. */
	target: string;
}

/** The thread that packs texture maps. */
type Packer = Pick<WebThread, "ask">;

/** Writes a material that uses the texture maps among these files. Does nothing when there is neither a colour nor a normal map. */
export async function makeMaterial(
	{ id, name }: Pick<MarketplaceAsset, "id" | "name">,
	list: readonly string[],
	{ folder, target }: MaterialFolder,
	packer: Packer,
	onBegin: () => void,
): Promise<void> {
	const fileName = fileNameOf(name);
	const maps = classifyTextures(list, [id, fileName]);
	if (!maps.albedo && !maps.normal) {
		return;
	}
	onBegin();
	const absolute = (path: string) => paths.join(folder, path);
	/** Null when it can't be packed. */
	const pack = async (suffix: string, run: (to: string) => Promise<void>): Promise<string | null> => {
		const path = `${fileName}_${suffix}.png`;
		try {
			await run(absolute(path));
			return path;
		} catch (error) {
			console.error(`[Marketplace] Failed to pack "${path}":`, error);
			return null;
		}
	};
	// In a separate scene, so that a save of the edited one doesn't include it.
	const engine = new NullEngine();
	const scene = new Scene(engine);
	const wear = (path: string, isGamma = false) => {
		const texture = new Texture(null, scene);
		texture.name = texture.url = paths.join(target, path);
		texture.gammaSpace = isGamma;
		return texture;
	};
	const wearOrm = (path: string) => {
		material.metallicTexture = wear(path);
		material.useAmbientOcclusionFromMetallicTextureRed = true;
		material.useRoughnessFromMetallicTextureGreen = true;
		// Alpha would take precedence, and these maps have none, so everything would look dull.
		material.useRoughnessFromMetallicTextureAlpha = false;
		material.useMetallnessFromMetallicTextureBlue = true;
	};
	const material = giveNewIds(new PBRMaterial(name, scene));
	const { albedo, normal, displacement, emissive, opacity, ao, roughness, metallic, arm } = maps;
	const isDirectX = normal !== undefined && isDirectXRelief(normal);
	const packRelief = (normal: string, displacement: string) =>
		// With the same name, an import of the other kind of normal map would overwrite this one, and invert the relief of
		// existing materials.
		pack(isDirectX ? "NormalParallaxDX" : "NormalParallax", (to) =>
			packer.ask("packNormalParallax", { normal: absolute(normal), displacement: absolute(displacement), to }),
		);
	const packOrm = (roughness: string) =>
		pack("ORM", (to) =>
			packer.ask("packOrm", { ao: ao && absolute(ao), roughness: absolute(roughness), metallic: metallic && absolute(metallic), to }),
		);
	try {
		// Each of them keeps one processor busy for seconds.
		const [relief, orm] = await Promise.all([
			normal && displacement ? packRelief(normal, displacement) : null,
			arm ?? (roughness ? packOrm(roughness) : null),
		]);
		if (albedo) {
			material.albedoTexture = wear(albedo, true);
		}
		if (normal) {
			material.bumpTexture = wear(relief ?? normal);
			if (relief) {
				Object.assign(material, { useParallax: true, useParallaxOcclusion: true, parallaxScaleBias: 0.02, forceNormalForward: true });
			}
			material.invertNormalMapY = isDirectX;
		}
		if (emissive) {
			material.emissiveTexture = wear(emissive, true);
			// The colour tints the texture, and black would hide it.
			material.emissiveColor = Color3.White();
		}
		if (opacity) {
			material.opacityTexture = wear(opacity);
			material.opacityTexture.getAlphaFromRGB = true; // the file is a greyscale image
			material.transparencyMode = PBRMaterial.PBRMATERIAL_ALPHABLEND;
			material.useAlphaFromAlbedoTexture = false;
		}
		if (ao && !roughness && !metallic) {
			material.ambientTexture = wear(ao);
		}
		if (orm) {
			wearOrm(orm);
		} else if (metallic && !roughness) {
			material.metallicTexture = wear(metallic);
		}
		if (!material.metallicTexture) {
			// By default, the surface would be a mirror.
			Object.assign(material, { metallic: 0, roughness: 1 });
		}
		await files.write(absolute(`${fileName}.material`), toMaterialText(material));
	} finally {
		scene.dispose();
		engine.dispose();
	}
}
