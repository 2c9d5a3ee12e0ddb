import { files, images, paths } from "desktop-shell/page";
import { NullEngine, PBRMaterial, Scene, Texture } from "korvale";
import { toMaterialText } from "../project/material-files.ts";
import { toFileName } from "../tools/assets/file-name.ts";
import { giveNewIds } from "../tools/new-ids.ts";
import { classifyTextures, type TextureMaps } from "./texture-maps.ts";

interface Place {
	/** Where the files lie now. */
	folder: string;
	/** Where they are going to lie, as the project names it. */
	target: string;
}

/** One grey channel of a picture in this size; without a picture, one value. */
async function readPlane(path: string | undefined, missing: number, width: number, height: number): Promise<Uint8Array> {
	return path ? (await images.raw(path, { width, height, channels: 1 })).data : new Uint8Array(width * height).fill(missing);
}

/** Height beside the normals, where the material looks for it. */
async function packNormalParallax(normal: string, displacement: string): Promise<Uint8Array> {
	const { width, height } = await images.metadata(normal);
	const { data } = await images.raw(normal, { width, height, channels: 4 });
	const heights = await readPlane(displacement, 0, width, height);
	const packed = data.slice();
	for (const [pixel, height] of heights.entries()) {
		packed[pixel * 4 + 3] = height;
	}
	return images.png(packed, width, height, 4);
}

/** Occlusion, roughness and metalness in one picture. */
async function packOrm({ ao, roughness, metallic }: TextureMaps, absolute: (path: string) => string): Promise<Uint8Array> {
	const { width, height } = await images.metadata(absolute((roughness ?? ao ?? metallic)!)); // asked only when there is one
	const planes = await Promise.all([
		readPlane(ao && absolute(ao), 255, width, height),
		readPlane(roughness && absolute(roughness), 255, width, height),
		readPlane(metallic && absolute(metallic), 0, width, height),
	]);
	const packed = new Uint8Array(width * height * 3);
	for (const [channel, plane] of planes.entries()) {
		for (const [pixel, value] of plane.entries()) {
			packed[pixel * 3 + channel] = value;
		}
	}
	return images.png(packed, width, height, 3);
}

/** Writes a material that wears the maps among these files. Nothing when there is neither a colour nor a relief. */
export async function makeMaterial(name: string, list: readonly string[], { folder, target }: Place): Promise<void> {
	const maps = classifyTextures(list);
	if (!maps.albedo && !maps.normal) {
		return;
	}
	const fileName = toFileName(name);
	const absolute = (path: string) => paths.join(folder, path);
	// In a scene of its own: a save of the edited one must not find it.
	const engine = new NullEngine();
	const scene = new Scene(engine);
	const wear = (path: string, isGamma = false) => {
		const texture = new Texture(null, scene);
		texture.name = texture.url = paths.join(target, path);
		texture.gammaSpace = isGamma;
		return texture;
	};
	const pack = async (ending: string, make: () => Promise<Uint8Array>): Promise<string | null> => {
		try {
			const path = `${fileName}${ending}.png`;
			await files.write(absolute(path), await make());
			return path;
		} catch (error) {
			console.error(`[Marketplace] Failed to pack "${fileName}${ending}"`, error);
			return null;
		}
	};
	try {
		const material = new PBRMaterial(name, scene);
		giveNewIds(material);
		if (maps.albedo) {
			material.albedoTexture = wear(maps.albedo, true);
		}
		if (maps.normal) {
			const { normal, displacement } = maps;
			const packed = displacement && (await pack("_NormalParallax", () => packNormalParallax(absolute(normal), absolute(displacement))));
			material.bumpTexture = wear(packed || normal);
			if (packed) {
				Object.assign(material, { useParallax: true, useParallaxOcclusion: true, parallaxScaleBias: 0.02, forceNormalForward: true });
			}
			material.invertNormalMapY = /dx/i.test(normal);
		}
		if (maps.emissive) {
			material.emissiveTexture = wear(maps.emissive, true);
		}
		if (maps.opacity) {
			material.opacityTexture = wear(maps.opacity);
			material.transparencyMode = PBRMaterial.PBRMATERIAL_ALPHABLEND;
			material.useAlphaFromAlbedoTexture = false;
		}
		const orm = maps.arm ?? (maps.roughness ? await pack("_ORM", () => packOrm(maps, absolute)) : null);
		if (orm) {
			material.metallicTexture = wear(orm);
			material.useAmbientOcclusionFromMetallicTextureRed = true;
			material.useRoughnessFromMetallicTextureGreen = true;
			material.useMetallnessFromMetallicTextureBlue = true;
		} else if (maps.metallic) {
			material.metallicTexture = wear(maps.metallic);
		} else if (maps.ao) {
			material.ambientTexture = wear(maps.ao);
		}
		await files.write(absolute(`${fileName}.material`), toMaterialText(material));
	} finally {
		scene.dispose();
		engine.dispose();
	}
}
