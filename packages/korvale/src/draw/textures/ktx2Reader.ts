import { type CompressedTexture, NoColorSpace, SRGBColorSpace, type Texture } from "three/webgpu";
import type { BaseTexture } from "../../textures/index.ts";
import { setWrapping } from "./makeTexture.ts";

type Loader = import("three/addons/loaders/KTX2Loader.js").KTX2Loader;

/** Unpacks ".ktx2" files for the graphics card at hand, beside the page's own thread. */
export class Ktx2Reader {
	private readonly renderer: object;
	private readonly unpacked = new WeakMap<ArrayBuffer, { texture: CompressedTexture | null }>();
	private loader: Promise<Loader> | null = null;
	private isDisposed = false;

	constructor(renderer: object) {
		this.renderer = renderer;
	}

	/** Null until it is unpacked: ask again with the next picture. */
	read(bytes: ArrayBuffer, source: BaseTexture, isColor: boolean): Texture | null {
		const known = this.unpacked.get(bytes);
		if (!known) {
			this.unpack(bytes);
			return null;
		}
		if (!known.texture) {
			return null;
		}
		const texture = known.texture.clone();
		setWrapping(texture, source);
		texture.colorSpace = isColor ? SRGBColorSpace : NoColorSpace;
		texture.needsUpdate = true;
		return texture;
	}

	private async unpack(bytes: ArrayBuffer): Promise<void> {
		const place: { texture: CompressedTexture | null } = { texture: null };
		this.unpacked.set(bytes, place);
		try {
			this.loader ??= this.load();
			const loader = await this.loader;
			if (!this.isDisposed) {
				// Its worker takes the bytes away; ours stay for the next engine.
				const texture = await new Promise<CompressedTexture>((resolve, reject) => loader.parse(bytes.slice(0), resolve, reject));
				place.texture = texture;
			}
		} catch (error) {
			console.error("A .ktx2 picture could not be unpacked; its surfaces are drawn without it.", error);
		}
	}

	private async load(): Promise<Loader> {
		const { KTX2Loader } = await import("three/addons/loaders/KTX2Loader.js");
		return new KTX2Loader().detectSupport(this.renderer as never);
	}

	dispose(): void {
		this.isDisposed = true;
		this.loader?.then((loader) => loader.dispose()).catch(() => {}); // it was reported when it failed
	}
}
