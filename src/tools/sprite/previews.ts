import type { AtlasFrame } from "korvale-editor-tools";

export interface PreviewedFrame extends AtlasFrame {
	/** Data URL of the frame's part of the picture. */
	_preview?: string;
}

/** Cuts the picture of each frame that has none yet out of the atlas, as it lies there. Rejects when the picture doesn't load. */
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
