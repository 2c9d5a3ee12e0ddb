import type { TextureLoadOptions } from "../textures/index.ts";
import type { InternalTexture } from "../textures/internalTexture.ts";
import type { Engine } from "./engine.ts";

/** The work behind the engine's texture operations; textures/ puts its functions here when it loads. */
export interface TextureLoading {
	createTexture(engine: Engine, url: string | null, options: TextureLoadOptions): InternalTexture;
	createCubeTexture(engine: Engine, rootUrl: string, options: TextureLoadOptions): InternalTexture;
	createRawCubeTextureFromUrl(engine: Engine, url: string, options: TextureLoadOptions): InternalTexture;
	/** The next texture of this URL loads it again. */
	removeFromCache(engine: Engine, url: string): void;
	/** Releases all shared textures of an engine that is disposed. */
	forgetEngine(engine: Engine): void;
}

export const textureLoading: Partial<TextureLoading> = {};
