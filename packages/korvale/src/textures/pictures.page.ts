import { NullEngine, Scene, Texture } from "../index.ts";

/** Red above blue, the blue half seen through; the page's own encoders make the file. */
async function makeFile(type: string): Promise<ArrayBuffer> {
	const canvas = new OffscreenCanvas(8, 8);
	const context = canvas.getContext("2d")!;
	context.fillStyle = "rgb(255 0 0)";
	context.fillRect(0, 0, 8, 4);
	context.fillStyle = type === "image/jpeg" ? "rgb(0 0 255)" : "rgb(0 0 255 / 50%)";
	context.fillRect(0, 4, 8, 4);
	return (await canvas.convertToBlob({ type, quality: 1 })).arrayBuffer();
}

/** First pixel of the picture's data as the drawing side gets it, and of the top row as a reader sees it. */
export async function decode(type: string, invertY: boolean): Promise<{ lowest: number[]; top: number[]; bottom: number[]; size: number }> {
	const scene = new Scene(new NullEngine());
	const buffer = await makeFile(type);
	const texture = await new Promise<Texture>((resolve, reject) => {
		const loading: Texture = new Texture(null, scene, {
			buffer,
			mimeType: type,
			invertY,
			onLoad: () => resolve(loading),
			onError: (message) => reject(new Error(message)),
		});
	});
	const data = texture.internalTexture!.data as { kind: "image"; bitmap: ImageBitmap };
	const canvas = new OffscreenCanvas(8, 8);
	const context = canvas.getContext("2d")!;
	context.drawImage(data.bitmap, 0, 0);
	const pixels = (await texture.readPixels()) as Uint8Array;
	return {
		lowest: [...context.getImageData(0, 0, 1, 1).data],
		top: [...pixels.subarray(0, 4)],
		bottom: [...pixels.subarray(-4)],
		size: texture.getSize().width,
	};
}
