/*
 * Reads the text of ".mtl" files line by line and makes a StandardMaterial for each "newmtl" line.
 * The first word of a line, in lower case, picks a function from `lines`, which writes to the
 * material begun last; other keywords, and lines before the first material, change nothing. Images
 * go through `readImage`, which parts the options from the file's name. The list of image names
 * uses it too, so both read a name in the same way.
 */
import { Color3, type Scene, StandardMaterial, Texture } from "korvale";

type ReadLine = (material: StandardMaterial, words: string[], scene: Scene, rootUrl: string) => void;

const color = (words: string[]) => Color3.FromArray(words.slice(0, 3).map((word) => Number(word) || 0));

/** Options such as "-s 2 2 1" come before the file's name, which may hold blanks. */
function readImage(words: string[]): { name: string; scale: number[] } {
	const rest = words.slice();
	let scale: number[] = [];
	while (rest[0]?.startsWith("-")) {
		const option = rest.shift();
		const values: string[] = [];
		// The last word is never taken as a value, so a file may be called "1". From "-s 2 2 1
		// wood.png" come the values 2, 2 and 1 and the name "wood.png".
		while (rest.length > 1 && /^(-?[\d.]+(e-?\d+)?|on|off|[rgbmlz])$/i.test(rest[0])) {
			values.push(rest.shift()!);
		}
		scale = option === "-s" ? values.map(Number) : scale;
	}
	return { name: rest.join(" ").replaceAll("\\", "/"), scale };
}

function readTexture(words: string[], scene: Scene, rootUrl: string): Texture | null {
	const { name, scale } = readImage(words);
	if (!name) {
		return null;
	}
	const texture = new Texture(/^([a-z]:)?\//i.test(name) ? name : rootUrl + name, scene);
	texture.uScale = scale[0] || 1;
	texture.vScale = scale[1] || 1;
	return texture;
}

const texture =
	(slot: "diffuseTexture" | "specularTexture" | "ambientTexture" | "emissiveTexture" | "opacityTexture" | "bumpTexture"): ReadLine =>
	(material, words, scene, rootUrl) => {
		material[slot] = readTexture(words, scene, rootUrl);
	};

const lines: Record<string, ReadLine> = {
	kd: (material, words) => {
		material.diffuseColor = color(words);
	},
	ks: (material, words) => {
		material.specularColor = color(words);
	},
	ka: (material, words) => {
		material.ambientColor = color(words);
	},
	ke: (material, words) => {
		material.emissiveColor = color(words);
	},
	ns: (material, words) => {
		material.specularPower = Number(words[0]) || 0;
	},
	d: (material, words) => {
		// An option may come first, as in "d -halo 0.6", so the last word counts.
		material.alpha = Number(words.at(-1) ?? 1);
	},
	tr: (material, words) => {
		// The reverse of `d`: 0.25 gives an alpha of 0.75.
		material.alpha = 1 - Number(words.at(-1) ?? 0);
	},
	map_kd: texture("diffuseTexture"),
	map_ks: texture("specularTexture"),
	map_ka: texture("ambientTexture"),
	map_ke: texture("emissiveTexture"),
	map_d: texture("opacityTexture"),
	map_bump: texture("bumpTexture"),
	bump: texture("bumpTexture"),
	norm: texture("bumpTexture"),
};

const splitLine = (line: string) => line.trim().split(/\s+/);

/** The names of all images in a ".mtl" text. */
export const ListMaterialImages = (text: string): string[] =>
	text.split("\n").flatMap((line) => {
		const [keyword = "", ...words] = splitLine(line);
		return /^(map_.*|bump|norm)$/i.test(keyword) ? readImage(words).name || [] : [];
	});

/** The materials of ".mtl" texts, by name. */
export function buildMaterials(texts: string[], scene: Scene, rootUrl: string): Map<string, StandardMaterial> {
	const materials = new Map<string, StandardMaterial>();
	let material: StandardMaterial | null = null;
	// The line break between texts keeps the last line of one from running into the first of the
	// next.
	for (const line of texts.join("\n").split("\n")) {
		const [keyword = "", ...words] = splitLine(line);
		const lower = keyword.toLowerCase();
		if (lower === "newmtl") {
			material = new StandardMaterial(words.join(" "), scene);
			material.specularColor = new Color3(0, 0, 0);
			// A later material of the same name takes the place of the earlier one in the map.
			materials.set(material.name, material);
		} else if (material && Object.hasOwn(lines, lower)) {
			// `hasOwn` keeps out words such as "constructor", which the object inherits.
			lines[lower]!(material, words, scene, rootUrl);
		}
	}
	return materials;
}
