import type { TextureLoadOptions } from "../textures/index.ts";
import type { InternalTexture } from "../textures/internalTexture.ts";
import type { Engine } from "./engine.ts";

/** Implementations of the engine's texture functions. The textures folder registers them here when it is loaded. */
export interface TextureLoading {
	createTexture(engine: Engine, url: string | null, options: TextureLoadOptions): InternalTexture;
	createCubeTexture(engine: Engine, rootUrl: string, options: TextureLoadOptions): InternalTexture;
	createRawCubeTextureFromUrl(engine: Engine, url: string, options: TextureLoadOptions): InternalTexture;
	/** The next texture with this URL loads the file again. */
	removeFromCache(engine: Engine, url: string): void;
	/** Releases all shared textures of an engine that is disposed. */
	forgetEngine(engine: Engine): void;
}

export const textureLoading: Partial<TextureLoading> = {};
