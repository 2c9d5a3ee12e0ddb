import type { Texture } from "three/webgpu";
import type { BaseTexture } from "../../textures/index.ts";
import type { InternalTexture, TextureData } from "../../textures/internalTexture.ts";
import { Ktx2Reader } from "./ktx2Reader.ts";
import { makeTexture, type TextureLimits } from "./makeTexture.ts";

interface TextureCopy {
	version: number;
	/** By sampling, wrapping and colour space: the GPU knows these as parts of a texture. */
	textures: Map<number, Texture>;
	/** The frame in which it was last asked for. */
	used: number;
}

/** Textures that weren't drawn for this many frames are freed. */
const maxIdleFrames = 600;

/** Pixels that are uploaded in one frame, or a single texture with more. */
const maxNewPixels = 2 ** 20;

/** While a frame takes long to draw, the next one may upload what others would have, up to so many times as much. */
const maxSavedBudgets = 16;

/** The scenes' textures on the GPU. Those that show the same image in the same way share one. */
export class TextureCopies {
	private readonly copies = new Map<InternalTexture, TextureCopy>();
	/** Render targets that textures of the scenes show. */
	private readonly lent = new Map<BaseTexture, Texture>();
	private readonly ktx2: Ktx2Reader;
	private frame = 0;
	/** Scenes were updated since the last frame. While the GPU is busy, there can be many frames without an update. */
	private isAsked = false;
	private newPixels = 0;
	private pixelBudget = Number.POSITIVE_INFINITY;
	/** Some textures come with the next frames. */
	isWaiting = false;

	constructor(
		renderer: object,
		private readonly limits: TextureLimits,
	) {
		this.ktx2 = new Ktx2Reader(renderer);
	}

	unpack(bytes: ArrayBuffer): Promise<void> {
		return this.ktx2.unpack(bytes);
	}

	/** A texture shows a render target, which stays with its owner. */
	lend(source: BaseTexture, texture: Texture): void {
		this.lent.set(source, texture);
	}

	takeBack(texture: Texture): void {
		for (const [source, lent] of this.lent) {
			if (lent === texture) {
				this.lent.delete(source);
			}
		}
	}

	/** Null while there is no image, or none that can be shown. While frames run, large ones come one after the other. */
	get(source: BaseTexture, isColor: boolean): Texture | null {
		const lent = this.lent.get(source);
		if (lent) {
			return lent;
		}
		const internalTexture = source.internalTexture;
		if (!internalTexture?.data) {
			return null;
		}
		let copy = this.copies.get(internalTexture);
		const isReplaced = copy !== undefined && copy.version !== internalTexture.version;
		if (copy && isReplaced) {
			free(copy);
			copy = undefined;
		}
		if (!copy) {
			if (!isReplaced && !this.hasRoomFor(internalTexture.data)) {
				this.isWaiting = true;
				return null;
			}
			copy = { version: internalTexture.version, textures: new Map(), used: this.frame };
			this.copies.set(internalTexture, copy);
		}
		copy.used = this.frame;
		this.isAsked = true;
		const isSrgb = source._gammaSpace ?? isColor;
		const key = source.samplingMode + source.wrapU * 4 + source.wrapV * 16 + (isSrgb ? 64 : 0);
		let texture = copy.textures.get(key) ?? null;
		if (!texture) {
			texture =
				internalTexture.data.kind === "ktx2"
					? this.ktx2.read(internalTexture.data.bytes, source, isSrgb)
					: makeTexture(internalTexture.data, source, isSrgb, this.limits);
			if (texture) {
				copy.textures.set(key, texture);
			}
		}
		return texture;
	}

	private hasRoomFor(data: TextureData): boolean {
		const pixels = countPixels(data);
		const hasRoom = this.newPixels === 0 || this.newPixels + pixels <= this.pixelBudget;
		this.newPixels += hasRoom ? pixels : 0;
		return hasRoom;
	}

	/** The present frame has uploaded textures that take their time. */
	get hasLargeNew(): boolean {
		return this.newPixels > maxNewPixels / 4;
	}

	/** Once a frame: frees what is no longer shown. Without frames, everything comes at once. `isBusy`: a frame is still pending. */
	sweep(isRunning: boolean, isBusy = false): void {
		if (!isRunning) {
			this.pixelBudget = Number.POSITIVE_INFINITY;
		} else if (this.isAsked || this.pixelBudget === Number.POSITIVE_INFINITY) {
			this.pixelBudget = maxNewPixels;
		} else if (isBusy) {
			this.pixelBudget = Math.min(this.pixelBudget + maxNewPixels, maxSavedBudgets * maxNewPixels);
		}
		this.frame += this.isAsked ? 1 : 0;
		this.isAsked = false;
		this.newPixels = 0;
		this.isWaiting = false;
		for (const [internalTexture, copy] of this.copies) {
			if (internalTexture.references <= 0 || internalTexture.data === null || this.frame - copy.used > maxIdleFrames) {
				free(copy);
				this.copies.delete(internalTexture);
			}
		}
	}

	dispose(): void {
		for (const copy of this.copies.values()) {
			free(copy);
		}
		this.copies.clear();
		this.ktx2.dispose();
	}
}

function countPixels(data: TextureData): number {
	switch (data.kind) {
		case "image":
			return data.bitmap.width * data.bitmap.height;
		case "pixels":
			return data.width * data.height;
		case "ktx2":
			return maxNewPixels; // it has to be transcoded as well
		case "compressed":
			return (data.mipmaps[0]?.width ?? 0) * (data.mipmaps[0]?.height ?? 0);
		default:
			return 0; // environment maps decide about the shaders, which are built only once
	}
}

function free(copy: TextureCopy): void {
	for (const texture of copy.textures.values()) {
		texture.dispose();
	}
	copy.textures.clear();
}
