import { Color3, PBRMaterial, type Scene, Texture } from "korvale";
import { number } from "../model-converter/left-handed.ts";
import type { ConvertedMaterial } from "../model-converter/model.ts";

/** The URL or the bytes of an image that materials refer to. */
export type ImageFile = { path: string } | { bytes: Uint8Array; mimeType: string; url: string };
/** By the names that materials use. Missing images aren't included. */
export type ImageFiles = ReadonlyMap<string, ImageFile>;

type TextureSlot = "albedoTexture" | "reflectivityTexture" | "ambientTexture" | "bumpTexture" | "emissiveTexture";
type ColorSlot = "albedoColor" | "reflectivityColor" | "ambientColor" | "emissiveColor";

const materialPropertyMap: Record<string, TextureSlot> = {
	"$raw.DiffuseColor|file": "albedoTexture",
	"$raw.SpecularColor|file": "reflectivityTexture",
	"$raw.AmbientColor|file": "ambientTexture",
	"$raw.Bump|file": "bumpTexture",
	"$raw.NormalMap|file": "bumpTexture",
};

/** How all formats except .fbx name the purpose of a texture. */
const slotsBySemantic: Record<number, TextureSlot> = {
	1: "albedoTexture",
	2: "reflectivityTexture",
	3: "ambientTexture",
	4: "emissiveTexture",
	5: "bumpTexture",
	6: "bumpTexture",
	12: "albedoTexture",
};

/** Colours in files are sRGB. Values above 1 are not, and converted like sRGB, a faint glow would become brighter than a street lamp. */
const colors: Record<string, ColorSlot> = {
	"$raw.Diffuse": "albedoColor",
	"$clr.diffuse": "albedoColor",
	"$raw.Specular": "reflectivityColor",
	"$clr.specular": "reflectivityColor",
	"$raw.Ambient": "ambientColor",
	"$clr.ambient": "ambientColor",
	"$raw.Emissive": "emissiveColor",
	"$clr.emissive": "emissiveColor",
};

const numbers: Record<string, (material: PBRMaterial, value: number) => void> = {
	"$mat.shininess": (material, value) => {
		material.microSurface = value;
	},
	"$mat.bumpscaling": ({ bumpTexture }, value) => {
		if (bumpTexture) {
			bumpTexture.level = value;
		}
	},
	"$mat.opacity": (material, value) => {
		material.alpha = value;
	},
};

const own = <T>(table: Record<string, T>, key: string | number): T | undefined => (Object.hasOwn(table, key) ? table[key] : undefined);

/** The purpose of the texture in this property; undefined for all other properties. */
const getTextureSlot = ({ key, semantic = 0 }: ConvertedMaterial["properties"][number]): TextureSlot | undefined =>
	own(materialPropertyMap, key) ?? (key === "$tex.file" ? own(slotsBySemantic, semantic) : undefined);

/** The names of all images that the materials use, as the file spells them. */
export const listImageNames = (materials: readonly ConvertedMaterial[]): string[] => [
	...new Set(
		materials
			.flatMap(({ properties }) => properties)
			.flatMap((property) => (getTextureSlot(property) && typeof property.value === "string" && property.value ? property.value : [])),
	),
];

export function parseMaterial({ properties }: ConvertedMaterial, images: ImageFiles, scene: Scene): PBRMaterial {
	const material = new PBRMaterial("material", scene);
	material.metallic = 0;
	material.roughness = 1;
	const wear = (slot: TextureSlot, name: unknown) => {
		const source = images.get(name as string); // other values aren't keys of the table
		if (source) {
			material[slot] = makeTexture(source, scene);
		}
	};
	for (const { key, value } of properties) {
		const [slot, color, setNumber] = [own(materialPropertyMap, key), own(colors, key), own(numbers, key)];
		if (key === "?mat.name" && typeof value === "string") {
			material.name = value;
		} else if (slot) {
			wear(slot, value);
		} else if (color && Array.isArray(value)) {
			const [red, green, blue] = value;
			const written = new Color3(number(red), number(green), number(blue));
			material[color] = Math.max(written.r, written.g, written.b) > 1 ? written : written.toLinearSpace();
		} else if (typeof value === "number" && Number.isFinite(value)) {
			setNumber?.(material, value);
		}
	}
	for (const property of properties.filter(({ key }) => key === "$tex.file")) {
		const slot = getTextureSlot(property);
		if (slot && !material[slot]) {
			wear(slot, property.value);
		}
	}
	return material;
}

function makeTexture(source: ImageFile, scene: Scene): Texture {
	if ("path" in source) {
		return new Texture(source.path, scene);
	}
	const { bytes, mimeType, url } = source;
	return new Texture(url, scene, { buffer: bytes, mimeType });
}
