import type { AtlasFrame } from "korvale-editor-tools";

export interface PreviewedFrame extends AtlasFrame {
	/** Data URL of the frame's part of the image. */
	_preview?: string;
}

/** Cuts each frame that has no preview yet out of the atlas, as it lies there. Rejects when the image doesn't load. */
export async function computeSpritePreviewImagesFromAtlasJson(atlas: { frames: PreviewedFrame[] }, imagePath: string): Promise<void> {
	const image = new Image();
	image.src = imagePath;
	await image.decode();
	const canvas = document.createElement("canvas");
	const context = canvas.getContext("2d")!; // the first of its canvas
	for (const frame of atlas.frames.filter(({ _preview }) => !_preview)) {
		const { x, y, w, h } = frame.frame;
		canvas.width = w;
		canvas.height = h;
		context.drawImage(image, x, y, w, h, 0, 0, w, h);
		frame._preview = canvas.toDataURL("image/png");
	}
}

/** The cells of a sheet in which something is drawn. Each keeps its number among all cells of the sheet. */
export async function findDrawnCells(imagePath: string, cellWidth: number, cellHeight: number): Promise<number[]> {
	const image = new Image();
	image.src = imagePath;
	await image.decode();
	const { naturalWidth: width, naturalHeight: height } = image;
	const canvas = document.createElement("canvas");
	canvas.width = width;
	canvas.height = height;
	const context = canvas.getContext("2d", { willReadFrequently: true })!; // the first of its canvas
	context.drawImage(image, 0, 0);
	const { data } = context.getImageData(0, 0, width, height);
	const columns = Math.max(1, Math.floor(width / cellWidth));
	const rows = Math.max(1, Math.floor(height / cellHeight));
	const isDrawn = new Uint8Array(columns * rows);
	for (let y = 0; y < Math.min(height, rows * cellHeight); y++) {
		const first = Math.floor(y / cellHeight) * columns;
		for (let x = 0; x < Math.min(width, columns * cellWidth); x++) {
			if (data[(y * width + x) * 4 + 3] !== 0) {
				isDrawn[first + Math.floor(x / cellWidth)] = 1;
			}
		}
	}
	return [...isDrawn.keys()].filter((cell) => isDrawn[cell]);
}
