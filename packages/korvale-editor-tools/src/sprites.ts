import { CopyRecord, type PlainRecord, ResolveUrl, type Scene, type SpriteAtlas, SpriteManager } from "korvale";
import { loadAtlas } from "./atlas.ts";

/** The atlas in a file, with its frames by name. */
export async function loadSpriteAtlas(path: string): Promise<SpriteAtlas & { meta: { image: string } }> {
	const atlas = await loadAtlas(path);
	return { ...atlas, frames: Object.fromEntries(atlas.frames.map((frame) => [frame.filename, frame])) };
}

/**
 * The sprites that the record of a sprite manager node holds; null when there are none. They are there at once. Those of an
 * atlas show when it has arrived; without it they wait, and are saved as they are.
 */
export function readSpriteManager(
	node: PlainRecord,
	scene: Scene,
	rootUrl: string,
	report: (error: Error) => void = ({ message }) => console.error(`The atlas of "${node.name}" can't be loaded: ${message}`),
): SpriteManager | null {
	const stored: PlainRecord | null = node.spriteManager ?? null;
	if (!stored) {
		return null;
	}
	const manager = SpriteManager.Parse(stored, scene, rootUrl);
	for (const [index, sprite] of manager.sprites.entries()) {
		const { uniqueId, metadata } = stored.sprites[index];
		sprite.uniqueId = uniqueId ?? sprite.uniqueId;
		sprite.metadata = metadata ? CopyRecord(metadata) : null;
	}
	if (node.atlasJsonRelativePath) {
		manager.atlas = { frames: {} };
		loadSpriteAtlas(ResolveUrl(node.atlasJsonRelativePath, rootUrl)).then((atlas) => {
			manager.atlas = atlas;
		}, report);
	}
	return manager;
}
