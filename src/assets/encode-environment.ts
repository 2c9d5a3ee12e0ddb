import { EncodeEnvironment, EXRCubeTexture, HDRCubeTexture, type Scene } from "korvale";

/** The texture belongs to the engine alone: the scene that is being edited never has it. */
export async function encodeEnvironment(scene: Scene, path: string): Promise<ArrayBuffer> {
	const Panorama = /\.exr$/i.test(path) ? EXRCubeTexture : HDRCubeTexture;
	let texture: HDRCubeTexture | EXRCubeTexture | undefined;
	try {
		await new Promise<void>((onLoad, reject) => {
			texture = new Panorama(path, scene.getEngine(), 512, { onLoad, onError: (message) => reject(new Error(message)) });
		});
		return await EncodeEnvironment(texture!, { imageQuality: 1 });
	} finally {
		texture?.dispose();
	}
}
