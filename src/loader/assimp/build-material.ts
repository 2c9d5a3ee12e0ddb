import { Color3, PBRMaterial, type Scene, Texture } from "korvale";
import { number } from "../model-converter/left-handed.ts";
import type { ConvertedMaterial } from "../model-converter/model.ts";

/** The URL or the bytes of an image that materials refer to. */
export type ImageFile = { path: string } | { bytes: Uint8Array; mimeType: string; url: string };
/** By the names that materials use. Missing images aren't included. */
export type ImageFiles = ReadonlyMap<string, ImageFile>;

type Properties = ConvertedMaterial["properties"];

/** What a material has of one kind: a picture, a colour, or both. */
interface Slot {
	texture: "albedoTexture" | "reflectivityTexture" | "ambientTexture" | "bumpTexture" | "emissiveTexture" | "opacityTexture";
	color?: "albedoColor" | "reflectivityColor" | "ambientColor" | "emissiveColor";
	/** How files name the colour. */
	colorName?: string;
	/** How .fbx files name the picture's purpose. Only these lead to pictures inside the file. */
	names: string[];
	/** The same in all formats. */
	semantics: number[];
}

const slots: Slot[] = [
	{ texture: "albedoTexture", color: "albedoColor", colorName: "diffuse", names: ["DiffuseColor"], semantics: [1, 12] },
	{ texture: "reflectivityTexture", color: "reflectivityColor", colorName: "specular", names: ["SpecularColor"], semantics: [2] },
	{ texture: "ambientTexture", color: "ambientColor", colorName: "ambient", names: ["AmbientColor"], semantics: [3] },
	{ texture: "emissiveTexture", color: "emissiveColor", colorName: "emissive", names: ["EmissiveColor"], semantics: [4] },
	{ texture: "bumpTexture", names: ["NormalMap", "Bump"], semantics: [6, 5] },
	{ texture: "opacityTexture", names: ["TransparentColor"], semantics: [8] },
];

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
		material.alpha = material.transparencyMode === null ? value : 1; // a picture replaces it
	},
	"$mat.twosided": (material, value) => {
		material.backFaceCulling = value === 0;
	},
};

const edgeModes = [Texture.WRAP_ADDRESSMODE, Texture.CLAMP_ADDRESSMODE, Texture.MIRROR_ADDRESSMODE, Texture.CLAMP_ADDRESSMODE];

/** What a file says of a picture: its name as "file", its place as "uvtrafo", and so on. */
type Picture = (kind: string) => unknown;

const getName = (picture: Picture): string => {
	const name = picture("file");
	return typeof name === "string" ? name : "";
};

/** The pictures that a slot may show, the best first. */
function listPictures({ names, semantics }: Slot, properties: Properties): Picture[] {
	const pictures: Picture[] = [
		...names.map((name) => (kind: string) => properties.find(({ key }) => key === `$raw.${name}|${kind}`)?.value),
		...semantics.map(
			(purpose) => (kind: string) => properties.find(({ key, semantic }) => key === `$tex.${kind}` && semantic === purpose)?.value,
		),
	].filter(getName);
	const inside = pictures.filter((picture) => getName(picture).startsWith("*"));
	return inside.length > 0 ? inside : pictures;
}

/** The names of all images that the materials use, as the file spells them. */
export const listImageNames = (materials: readonly ConvertedMaterial[]): string[] => [
	...new Set(materials.flatMap(({ properties }) => slots.flatMap((slot) => listPictures(slot, properties).map(getName)))),
];

/** `isColorReplaced`: a picture takes the place of its slot's colour, and isn't multiplied by it. */
export function parseMaterial({ properties }: ConvertedMaterial, images: ImageFiles, scene: Scene, isColorReplaced: boolean): PBRMaterial {
	const material = new PBRMaterial("material", scene);
	material.metallic = 0;
	material.roughness = 1;
	const shown = new Map<Slot["texture"], string>();
	for (const slot of slots) {
		const picture = listPictures(slot, properties).find((picture) => images.has(getName(picture)));
		if (picture && slot.texture === "opacityTexture") {
			material.transparencyMode = PBRMaterial.PBRMATERIAL_ALPHATEST;
		}
		if (picture && slot.texture === "opacityTexture" && getName(picture) === shown.get("albedoTexture")) {
			material.albedoTexture!.hasAlpha = material.useAlphaFromAlbedoTexture = true;
		} else if (picture) {
			shown.set(slot.texture, getName(picture));
			material[slot.texture] = makeTexture(images.get(getName(picture))!, picture, scene);
		}
		const color = slot.color && readColor(slot, properties);
		const isReplaced = isColorReplaced && picture && slot.texture !== "ambientTexture"; // that one is no colour
		if (slot.color && (isReplaced || color)) {
			material[slot.color] = isReplaced ? Color3.White() : color!;
		}
	}
	for (const { key, value } of properties) {
		if (key === "?mat.name" && typeof value === "string") {
			material.name = value;
		} else if (typeof value === "number" && Number.isFinite(value) && Object.hasOwn(numbers, key)) {
			numbers[key]!(material, value);
		}
	}
	return material;
}

/** Colours in files are sRGB. Values above 1 are not, and converted like sRGB, a faint glow would become brighter than a street lamp. */
function readColor({ colorName }: Slot, properties: Properties): Color3 | undefined {
	const found = properties.findLast(
		({ key, value }) => /^\$(clr|raw)\./.test(key) && key.slice(5).toLowerCase() === colorName && Array.isArray(value),
	);
	if (!found) {
		return undefined;
	}
	const [red, green, blue] = found.value as unknown[];
	const written = new Color3(number(red), number(green), number(blue));
	return Math.max(written.r, written.g, written.b) > 1 ? written : written.toLinearSpace();
}

function makeTexture(source: ImageFile, picture: Picture, scene: Scene): Texture {
	const texture =
		"path" in source
			? new Texture(source.path, scene)
			: new Texture(source.url, scene, { buffer: source.bytes, mimeType: source.mimeType });
	const transform = picture("uvtrafo");
	if (Array.isArray(transform) && transform.length === 5 && transform.every(Number.isFinite)) {
		[texture.uOffset, texture.vOffset, texture.uScale, texture.vScale, texture.wAng] = transform as [
			number,
			number,
			number,
			number,
			number,
		];
	}
	texture.wrapU = edgeModes[number(picture("mapmodeu"))] ?? texture.wrapU;
	texture.wrapV = edgeModes[number(picture("mapmodev"))] ?? texture.wrapV;
	return texture;
}
