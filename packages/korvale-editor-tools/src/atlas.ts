import type { PlainRecord } from "korvale";

export interface AtlasFrame {
	filename: string;
	/** In pixels of the picture. */
	frame: { x: number; y: number; w: number; h: number };
}

/** Programs write the frames of an atlas as a list or as a record by name. Afterwards it is a list. */
export function normalizeAtlasJson(atlas: PlainRecord): PlainRecord {
	if (atlas.frames && !Array.isArray(atlas.frames)) {
		atlas.frames = Object.entries(atlas.frames as Record<string, PlainRecord>).map(([filename, frame]) => ({ ...frame, filename }));
	}
	return atlas;
}
