import { LoadJson, NameInFolder, type PlainRecord, type SpriteMapAtlas } from "korvale";

export interface AtlasFrame {
	filename: string;
	/** In pixels of the image. */
	frame: { x: number; y: number; w: number; h: number };
}

/** Some programs write the frames of an atlas as an object with names as keys. This converts them to an array. */
export function normalizeAtlasJson(atlas: PlainRecord): PlainRecord {
	if (atlas.frames && !Array.isArray(atlas.frames)) {
		atlas.frames = Object.entries(atlas.frames as Record<string, PlainRecord>).map(([filename, frame]) => ({ ...frame, filename }));
	}
	return atlas;
}

const isFrame = ({ filename, frame }: Partial<AtlasFrame>) =>
	typeof filename === "string" && [frame?.x, frame?.y, frame?.w, frame?.h].every((number) => Number.isFinite(number));

/** The atlas in a file, or an already parsed one, with its frames as an array. */
export async function loadAtlas(path: string, content?: PlainRecord): Promise<SpriteMapAtlas & { meta: { image: string } }> {
	const atlas = normalizeAtlasJson(content ?? (await LoadJson<PlainRecord>(path)));
	if (!Array.isArray(atlas.frames) || !atlas.frames.every(isFrame) || typeof atlas.meta?.image !== "string") {
		throw new Error(`"${path}" is not a sprite atlas`);
	}
	return atlas as SpriteMapAtlas & { meta: { image: string } }; // checked above
}

/** The path of an atlas's image, which is relative to the atlas. It must be in the project. */
export function getAtlasImage(path: string, atlas: { meta: { image: string } }, rootUrl: string): string {
	const names = path.split("/").slice(0, -1);
	for (const name of NameInFolder(atlas.meta.image, rootUrl).split("/")) {
		if (name === "..") {
			names.pop();
		} else if (name !== ".") {
			names.push(name);
		}
	}
	const image = names.join("/");
	if (!image.startsWith(rootUrl)) {
		throw new Error(`The image "${atlas.meta.image}" of the atlas "${path}" lies outside the project`);
	}
	return image;
}
