import { type CompressedTexture, NoColorSpace, SRGBColorSpace, type Texture } from "three/webgpu";
import { TellProblem } from "../../misc/problems.ts";
import type { BaseTexture } from "../../textures/index.ts";
import { setFilters, setWrapping } from "./makeTexture.ts";

type Loader = import("three/addons/loaders/KTX2Loader.js").KTX2Loader;

interface Unpacked {
	texture: CompressedTexture | null;
	/** Settled when the texture is there; rejects when the file is damaged. */
	work: Promise<void>;
}

/** Transcodes ".ktx2" files for the present GPU, in a worker. */
export class Ktx2Reader {
	private readonly renderer: object;
	private readonly unpacked = new WeakMap<ArrayBuffer, Unpacked>();
	private loader: Promise<Loader> | null = null;
	private isDisposed = false;

	constructor(renderer: object) {
		this.renderer = renderer;
	}

	/** Null until it is transcoded: ask again with the next frame. */
	read(bytes: ArrayBuffer, source: BaseTexture, isColor: boolean): Texture | null {
		if (!this.unpacked.has(bytes)) {
			// Another GPU than the one for which it was loaded. Mostly it was transcoded then.
			this.unpack(bytes).catch((error) => TellProblem("error", "A .ktx2 image could not be decoded again.", error));
		}
		const texture = this.unpacked.get(bytes)?.texture?.clone() ?? null;
		if (texture) {
			setWrapping(texture, source);
			setFilters(texture, source, texture.mipmaps.length > 1);
			texture.colorSpace = isColor ? SRGBColorSpace : NoColorSpace;
			texture.needsUpdate = true;
		}
		return texture;
	}

	unpack(bytes: ArrayBuffer): Promise<void> {
		let entry = this.unpacked.get(bytes);
		if (!entry) {
			entry = { texture: null, work: Promise.resolve() };
			this.unpacked.set(bytes, entry);
			entry.work = this.fill(entry, bytes);
		}
		return entry.work;
	}

	private async fill(entry: Unpacked, bytes: ArrayBuffer): Promise<void> {
		this.loader ??= this.load();
		const loader = await this.loader;
		if (!this.isDisposed) {
			// Its worker takes the bytes away; ours stay for the next engine.
			entry.texture = await new Promise((resolve, reject) => {
				loader.parse(bytes.slice(0), resolve, (cause) => reject(new Error("it is damaged, or has an unknown format", { cause })));
			});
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
