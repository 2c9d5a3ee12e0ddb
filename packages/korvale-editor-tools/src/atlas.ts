import { LoadJson, NameInFolder, type PlainRecord, type SpriteMapAtlas } from "korvale";

export interface AtlasFrame {
	filename: string;
	/** In pixels of the image. */
	frame: { x: number; y: number; w: number; h: number };
}

/** Programs write the frames of an atlas as a list or as a record by name. Afterwards it is a list. */
export function normalizeAtlasJson(atlas: PlainRecord): PlainRecord {
	if (atlas.frames && !Array.isArray(atlas.frames)) {
		atlas.frames = Object.entries(atlas.frames as Record<string, PlainRecord>).map(([filename, frame]) => ({ ...frame, filename }));
	}
	return atlas;
}

const isFrame = ({ filename, frame }: Partial<AtlasFrame>) =>
	typeof filename === "string" && [frame?.x, frame?.y, frame?.w, frame?.h].every((number) => Number.isFinite(number));

/** The atlas in a file, or what was read of it before, with its frames in a list. */
export async function loadAtlas(path: string, content?: PlainRecord): Promise<SpriteMapAtlas & { meta: { image: string } }> {
	const atlas = normalizeAtlasJson(content ?? (await LoadJson<PlainRecord>(path)));
	if (!Array.isArray(atlas.frames) || !atlas.frames.every(isFrame) || typeof atlas.meta?.image !== "string") {
		throw new Error(`"${path}" is not a sprite atlas`);
	}
	return atlas as SpriteMapAtlas & { meta: { image: string } }; // as was just tested
}

/** The path of an atlas's image, which is named as seen from the atlas. It must lie in the project. */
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
		throw new Error(`The picture "${atlas.meta.image}" of the atlas "${path}" lies outside the project`);
	}
	return image;
}
