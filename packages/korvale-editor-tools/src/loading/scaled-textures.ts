import { type Engine, LoadFile, type PlainRecord, ResolveUrl, type Scene, type Texture } from "korvale";
import { getScaledName, getScaledSizes } from "../scaled-images.ts";

/** For each quality, the index in the list of scaled sizes. */
const levels = { medium: 0, low: 1 } as const;

/** Only for materials: the frames of sprites and particles are defined in pixels of the original. */
function findTextures(value: unknown): PlainRecord[] {
	if (typeof value !== "object" || value === null) {
		return [];
	}
	const record = value as PlainRecord;
	const isImage = record.customType === "KORVALE.Texture" && /^assets\/.*\.(png|jpe?g|webp|bmp)$/i.test(record.name);
	return isImage ? [record] : Object.values(record).flatMap(findTextures);
}

/** Others, such as ".webp", only have smaller copies. */
const isCompressible = (name: string) => /\.(png|jpe?g|bmp)$/.test(name);

/**
 * Uses the copies that optimized exports put beside the textures, for players with small devices or slow connections: scaled
 * ones, and the same compressed for the GPU. If a copy is missing, the original is shown.
 */
export class ScaledTextures {
	/** Name of a copy → name of its original. */
	private readonly originals = new Map<string, string>();
	private readonly waiting = new Map<Texture, string>();

	constructor(private readonly rootUrl: string) {}

	/** Replaces texture names in a scene's record by those of the copies. */
	async choose(record: PlainRecord, quality: keyof typeof levels, engine: Engine): Promise<void> {
		const textures = findTextures(record.materials).filter(({ metadata }) => metadata?.baseSize);
		const copies = textures.map(({ name, metadata }) => getScaledName(name, getScaledSizes(metadata.baseSize)[levels[quality]]!));
		const extension = await this.findCompression(copies.find(isCompressible), engine);
		for (const [index, texture] of textures.entries()) {
			const copy = extension && isCompressible(copies[index]!) ? copies[index]!.replace(/\.[^.]+$/, extension) : copies[index]!;
			this.originals.set(copy, texture.name);
			texture.name = copy;
		}
	}

	/** All compressed copies are made together, so checking one is enough. Servers may answer with a page where no file exists. */
	private async findCompression(copy: string | undefined, engine: Engine): Promise<string | null> {
		const [extension] = engine.getCaps().textureFormats;
		if (!copy || !extension) {
			return null;
		}
		const file = await LoadFile(ResolveUrl(copy.replace(/\.[^.]+$/, extension), this.rootUrl)).catch(() => null);
		return file && new TextDecoder().decode(new Uint8Array(file).subarray(0, 4)).endsWith("KTX") ? extension : null;
	}

	/** Called once the textures are created. Gives them the names of the originals again, for scripts. */
	claim(scene: Scene): void {
		for (const texture of scene.textures) {
			const original = this.originals.get(texture.name);
			if (original) {
				texture.name = original;
				texture.url = original;
				this.waiting.set(texture as Texture, original); // the records were those of plain textures
			}
		}
	}

	/** Loads the originals of copies that couldn't be loaded. Returns whether there were any. */
	mend(): boolean {
		const failed = [...this.waiting].filter(([texture]) => texture.loadingError);
		for (const [texture, original] of failed) {
			this.waiting.delete(texture);
			texture.reload(ResolveUrl(original, this.rootUrl), { keepUrl: true });
		}
		return failed.length > 0;
	}
}
