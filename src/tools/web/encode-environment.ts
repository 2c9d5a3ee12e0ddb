import { EncodeEnvironment, EXRCubeTexture, HDRCubeTexture, NullEngine } from "korvale";

/** The bytes of an .env file that shows what a panorama shows. `name` tells its format. */
export async function encodeEnvironment(name: string, buffer: Uint8Array): Promise<Uint8Array> {
	const engine = new NullEngine();
	const Panorama = /\.exr$/i.test(name) ? EXRCubeTexture : HDRCubeTexture;
	try {
		const texture = await new Promise<HDRCubeTexture | EXRCubeTexture>((resolve, reject) => {
			const onError = (message: string) => reject(new Error(message));
			const loading: HDRCubeTexture | EXRCubeTexture = new Panorama(name, engine, 512, { buffer, onLoad: () => resolve(loading), onError });
		});
		return new Uint8Array(await EncodeEnvironment(texture, { imageQuality: 1 }));
	} finally {
		engine.dispose();
	}
}
