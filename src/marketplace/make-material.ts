import { files, paths } from "desktop-shell/page";
import { Color3, createHelperScene, NullEngine, PBRMaterial, type PlainRecord, Texture } from "korvale";
import { toTextAsRead } from "../kinds/files/unread-values.ts";
import { toMaterialText } from "../project/material-files.ts";
import { consolePanel } from "../tools/console-lines.ts";
import { giveNewIds } from "../tools/new-ids.ts";
import { reasonOf } from "../tools/reason.ts";
import type { WebThread } from "../tools/web/ask-web.ts";
import { fileNameOf } from "./answers.ts";
import type { MarketplaceAsset } from "./records.ts";
import { classifyTextures, isDirectXRelief, type TextureMaps } from "./texture-maps.ts";

interface MaterialFolder {
	/** The folder where the files are now. */
	folder: string;
	/** The folder where they will be, relative to the project. */
	target: string;
	/** The material of an earlier import. */
	former?: PlainRecord | null;
}

/** The number of a material connects it with its objects. Its user may have changed the rest, such as the tiling. */
function renewPictures(former: PlainRecord, made: PlainRecord): PlainRecord {
	const renewed: PlainRecord = { ...former, invertNormalMapY: made["invertNormalMapY"] };
	for (const key of Object.keys(former).filter((key) => former[key]?.url && made[key]?.url)) {
		renewed[key] = { ...former[key], name: made[key].name, url: made[key].url };
	}
	return renewed;
}

/** The thread that packs texture maps. */
type Packer = Pick<WebThread, "ask">;

/** Maps that the engine reads from one texture. Null for those that the asset doesn't have, or that can't be packed. */
interface PackedMaps {
	/** A normal map with the height in its alpha channel. */
	relief: string | null;
	/** Ambient occlusion, roughness and metalness. */
	orm: string | null;
}

async function packMaps(maps: TextureMaps, folder: string, fileName: string, packer: Packer): Promise<PackedMaps> {
	const { normal, displacement, ao, roughness, metallic, arm } = maps;
	const absolute = (path: string) => paths.join(folder, path);
	const pack = async (suffix: string, run: (to: string) => Promise<void>): Promise<string | null> => {
		const path = `${fileName}_${suffix}.png`;
		try {
			await run(absolute(path));
			return path;
		} catch (error) {
			consolePanel.warn(`[Marketplace] "${path}" could not be made, so the material lacks it: ${reasonOf(error)}`);
			return null;
		}
	};
	const packRelief = (normal: string, displacement: string) =>
		// With the same name, an import of the other kind of normal map would overwrite this one, and invert the relief of
		// existing materials.
		pack(isDirectXRelief(normal) ? "NormalParallaxDX" : "NormalParallax", (to) =>
			packer.ask("packNormalParallax", { normal: absolute(normal), displacement: absolute(displacement), to }),
		);
	const packOrm = (roughness: string) =>
		pack("ORM", (to) =>
			packer.ask("packOrm", { ao: ao && absolute(ao), roughness: absolute(roughness), metallic: metallic && absolute(metallic), to }),
		);
	// Each of them keeps one processor busy for seconds.
	const [relief, orm] = await Promise.all([
		normal && displacement ? packRelief(normal, displacement) : null,
		arm ?? (roughness ? packOrm(roughness) : null),
	]);
	return { relief, orm };
}

function applyMaps(material: PBRMaterial, maps: TextureMaps, { relief, orm }: PackedMaps, target: string): void {
	const { albedo, normal, emissive, opacity, ao, roughness, metallic } = maps;
	const createTexture = (path: string, isGamma = false) => {
		const texture = new Texture(null, material.getScene());
		texture.name = texture.url = paths.join(target, path);
		texture.gammaSpace = isGamma;
		return texture;
	};
	if (albedo) {
		material.albedoTexture = createTexture(albedo, true);
	}
	if (normal) {
		material.bumpTexture = createTexture(relief ?? normal);
		if (relief) {
			Object.assign(material, { useParallax: true, useParallaxOcclusion: true, parallaxScaleBias: 0.02, forceNormalForward: true });
		}
		material.invertNormalMapY = isDirectXRelief(normal);
	}
	if (emissive) {
		material.emissiveTexture = createTexture(emissive, true);
		// The colour tints the texture, and black would hide it.
		material.emissiveColor = Color3.White();
	}
	if (opacity) {
		material.opacityTexture = createTexture(opacity);
		material.opacityTexture.getAlphaFromRGB = true; // the file is a greyscale image
		material.transparencyMode = PBRMaterial.PBRMATERIAL_ALPHABLEND;
		material.useAlphaFromAlbedoTexture = false;
	}
	if (ao && !roughness && !metallic) {
		material.ambientTexture = createTexture(ao);
	}
	if (orm) {
		material.metallicTexture = createTexture(orm);
		material.useAmbientOcclusionFromMetallicTextureRed = true;
		material.useRoughnessFromMetallicTextureGreen = true;
		// Alpha would take precedence, and these maps have none, so everything would look dull.
		material.useRoughnessFromMetallicTextureAlpha = false;
		material.useMetallnessFromMetallicTextureBlue = true;
	} else if (metallic && !roughness) {
		material.metallicTexture = createTexture(metallic);
	}
	if (!material.metallicTexture) {
		// By default, the surface would be a mirror.
		Object.assign(material, { metallic: 0, roughness: 1 });
	}
}

export const nameMaterialFile = (name: string): string => `${fileNameOf(name)}.material`;

/** Writes a material that uses the texture maps among these files. Does nothing when there is neither a colour nor a normal map. */
export async function makeMaterial(
	{ id, name }: Pick<MarketplaceAsset, "id" | "name">,
	list: readonly string[],
	{ folder, target, former }: MaterialFolder,
	packer: Packer,
	onBegin: () => void,
): Promise<void> {
	const fileName = fileNameOf(name);
	const maps = classifyTextures(list, [id, fileName]);
	if (!maps.albedo && !maps.normal) {
		return;
	}
	onBegin();
	const packed = await packMaps(maps, folder, fileName, packer);
	// In a separate scene, so that a save of the edited one doesn't include it.
	const engine = new NullEngine();
	const scene = createHelperScene(engine);
	try {
		const material = giveNewIds(new PBRMaterial(name, scene));
		applyMaps(material, maps, packed, target);
		const text = toMaterialText(material);
		const content = former ? toTextAsRead(renewPictures(former, JSON.parse(text)), "\t") : text;
		await files.write(paths.join(folder, nameMaterialFile(name)), content);
	} finally {
		scene.dispose();
		engine.dispose();
	}
}
